/** How long replies may be, and how long they are waited for. */

export const ROLEPLAY_OUTPUT_TOKEN_LIMITS = Object.freeze({ text: 900, withVoice: 1400 });

/** With thinking on, since thoughts count as output, and for the one retry of a reply that had too little room. */
export const EMPTY_OUTPUT_RETRY_TOKEN_LIMIT = 4096;

export function roomierTokenLimit(limit: number): number {
  return limit < EMPTY_OUTPUT_RETRY_TOKEN_LIMIT ? EMPTY_OUTPUT_RETRY_TOKEN_LIMIT : 4 * limit;
}

/** Below this, models that think before they answer are refused or cut off. */
export const ANTHROPIC_MIN_MAX_TOKENS = 4096;

/** Time without any sign of life, not the length of the whole request. */
export const CHAT_TIMEOUT_DEFAULT_MS = 120_000;
export const CHAT_TIMEOUT_THINKING_MS = 300_000;

/** Gateways switch thinking on by a suffix of the model's name; its budget needs room in the limit. */
export function thinkingSuffixTokenFloor(modelName: unknown): number {
  const name = String(modelName ?? '').trim();
  if (!/-thinking(-|$)/i.test(name)) return 0;
  const budget = Number(/-thinking-(\d+)$/i.exec(name)?.[1] ?? 0);
  return Math.max(ANTHROPIC_MIN_MAX_TOKENS, budget + 1);
}

/** The output limit to send; null leaves it to the provider. */
export function resolveOutputTokenLimit(model: unknown, requested?: number | null, required = false): number | null {
  const floor = Math.max(required ? ANTHROPIC_MIN_MAX_TOKENS : 0, thinkingSuffixTokenFloor(model));
  const wanted = Number.isFinite(requested) ? Math.max(1, Math.floor(requested as number)) : null;
  return floor === 0 ? wanted : Math.max(floor, wanted ?? 0);
}
