/** Token limits and timeouts of chat requests. */
import { isLocalAddress } from '../../../common/local-address.ts';

export const ROLEPLAY_OUTPUT_TOKEN_LIMITS = Object.freeze({ text: 900, withVoice: 1400 });

/**
 * The output limit with thinking, since thoughts count as output, and for the retry of a reply that reached its limit.
 */
export const EMPTY_OUTPUT_RETRY_TOKEN_LIMIT = 4096;

/**
 * The output limit for a reply that was cut off in the middle of a step, which mostly writes a long text. It costs nothing
 * where the reply ends earlier, and services that allow less say so.
 */
export const LONG_STEP_TOKEN_LIMIT = 16_384;

export function higherTokenLimit(limit: number): number {
  return limit < EMPTY_OUTPUT_RETRY_TOKEN_LIMIT ? EMPTY_OUTPUT_RETRY_TOKEN_LIMIT : 4 * limit;
}

/** A limit that also holds the thoughts of a model. Without a limit, the provider's own does. */
export const withRoomForThoughts = <Limit extends number | null | undefined>(limit: Limit) =>
  typeof limit === 'number' ? Math.max(limit, EMPTY_OUTPUT_RETRY_TOKEN_LIMIT) : limit;

/** The lowest output limit with which thinking models work: below it, they fail or stop early. */
export const ANTHROPIC_MIN_MAX_TOKENS = 4096;

/** The longest pause in a reply, not the duration of the whole request. */
export const CHAT_TIMEOUT_DEFAULT_MS = 120_000;
export const CHAT_TIMEOUT_THINKING_MS = 300_000;

/** The same on the user's own machines. Without a graphics card, a model may read its prompt for many minutes. */
const OWN_MACHINE_TIMEOUT_MS = 30 * 60_000;

/** How long a service may be silent: as long as usual, or much longer if it runs on the user's own machines. */
export const patienceWith = ({ baseUrl }: { baseUrl: string }, usualMs: number): number =>
  isLocalAddress(baseUrl) ? Math.max(usualMs, OWN_MACHINE_TIMEOUT_MS) : usualMs;

/**
 * The lowest limit that leaves room for the thinking budget in a model's name, such as "-thinking-8000". Some gateways
 * enable thinking by this suffix.
 */
function thinkingSuffixTokenFloor(modelName: unknown): number {
  const name = String(modelName ?? '').trim();
  if (!/-thinking(-|$)/i.test(name)) return 0;
  const budget = Number(/-thinking-(\d+)$/i.exec(name)?.[1] ?? 0);
  return Math.max(ANTHROPIC_MIN_MAX_TOKENS, budget + 1);
}

/** The output limit of a request; null leaves it to the provider. */
export function resolveOutputTokenLimit(model: unknown, requested?: number | null, required = false): number | null {
  const floor = Math.max(required ? ANTHROPIC_MIN_MAX_TOKENS : 0, thinkingSuffixTokenFloor(model));
  const wanted = Number.isFinite(requested) ? Math.max(1, Math.floor(requested as number)) : null;
  return floor === 0 ? wanted : Math.max(floor, wanted ?? 0);
}
