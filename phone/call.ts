/** The longest `data` of a call, in characters. */
const MAX_DATA = 1_048_576;

/** What the stand-in answers to a call. */
export type Reply = { value?: unknown } | { error: { message: string; code?: string | undefined } } | { hangs: true };

/**
 * Returns a function that calls a plug-in's method at this address of the stand-in. It rejects with the plug-in's message, and
 * its code if there is one.
 */
export function shellAt(address: string) {
  return async (plugin: string, method: string, record: object = {}): Promise<any> => {
    if ('data' in record && String(record.data).length > MAX_DATA) throw new Error('Too much data for one call');
    const call = { method: 'POST', body: JSON.stringify(record) };
    const reply: Reply = await (await fetch(`${address}/_shell/${plugin}/${method}`, call)).json();
    if ('error' in reply) throw Object.assign(new Error(reply.error.message), reply.error);
    // A request that stayed open would take one of the few connections that browsers open to a server.
    if ('hangs' in reply) return new Promise(() => {});
    return reply.value;
  };
}

/** Calls a plug-in from a page of the stand-in. */
export const callShell = shellAt('');
