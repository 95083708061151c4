/** Notes down what a conversation leaves to remember. */

export type SummaryResult = { ok: true } | { ok: false; reason: 'empty' | 'busy' | 'parse-fail' };

/** Throws when the model can't be asked. */
export async function requestMemorySummary(_conversationId: string): Promise<SummaryResult> {
  return { ok: false, reason: 'empty' };
}
