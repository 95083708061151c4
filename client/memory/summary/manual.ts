/** A summary that the user or the persona has asked for, and what becomes of it. */

/** Shows the outcome, and returns it for the model. Never rejects. */
export async function runManualMemorySummary(_conversationId?: string): Promise<{ ok: boolean; text: string }> {
  return { ok: false, text: '' };
}

/** The buttons. */
export function startManualSummary() {}
