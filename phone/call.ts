/** The longest `data` of a call, in characters. */
const MAX_DATA = 1_048_576;

/** What the stand-in answers to a call. */
export type Reply = { value?: unknown } | { error: { message: string; code?: string | undefined } } | { hangs: true };

/** Asks the stand-in at this address to call a plug-in's method. */
export async function askShell(address: string, plugin: string, method: string, record: object = {}): Promise<Reply> {
  if ('data' in record && String(record.data).length > MAX_DATA) throw new Error('Too much data for one call');
  const call = { method: 'POST', body: JSON.stringify(record) };
  return (await fetch(`${address}/_shell/${plugin}/${method}`, call)).json();
}

/** What the caller gets for a reply. It rejects with the plug-in's message, and its code if there is one. */
export async function outcomeOf(reply: Reply): Promise<any> {
  if ('error' in reply) throw Object.assign(new Error(reply.error.message), reply.error);
  // A request that stayed open would take one of the few connections that browsers open to a server.
  if ('hangs' in reply) return new Promise(() => {});
  return reply.value;
}

/** Returns a function that calls a plug-in's method at this address of the stand-in. */
export const shellAt = (address: string) => async (plugin: string, method: string, record?: object) =>
  outcomeOf(await askShell(address, plugin, method, record));

/** Calls a plug-in from a page of the stand-in. */
export const callShell = shellAt('');
