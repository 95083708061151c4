/**
 * Has a model answer though its service refuses something of what was said. Such a service refuses each request that holds
 * it, but one refusal may also be chance.
 */
import { isObservation } from '../../common/agent-results.ts';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { hasOtherCause, isPictureRefusal } from '../base/errors/reply-errors.ts';
import type { ChatMessage } from '../state/records.ts';
import { type Attempt, type Refusal, rowsOf, type Said, type Withheld, withheldFrom } from './withheld.ts';

/**
 * Why a service has refused what it was sent; undefined after any other failure. A model that declines has read it, and
 * may answer the next message.
 */
export function refusedFor(error: unknown): Refusal | undefined {
  if (!(error instanceof ClientApiError)) return undefined;
  if (error.code === 'CONTEXT_TOO_LONG') return 'length';
  // Only the service's own check comes with a status.
  return error.code === 'MODEL_DECLINED' && error.status > 0 ? 'content' : undefined;
}

/** Relays refuse with 200, too. Other statuses also come from firewalls. */
const REFUSING: readonly number[] = [200, 400, 422, 451];

/** Whether a request was refused in words that nobody understands. They may be about what was said in it. */
const isUnexplained = (error: unknown): boolean =>
  error instanceof ClientApiError &&
  REFUSING.includes(error.status) &&
  error.code !== 'UPSTREAM_UNAVAILABLE' &&
  !hasOtherCause(error.code) &&
  !isPictureRefusal(error);

/** What a failed request may have been refused for, as far as that is what it said. */
export const likelyRefusedFor = (error: unknown): Refusal | undefined =>
  refusedFor(error) ?? (isUnexplained(error) ? 'content' : undefined);

/** What a request says that is about the user. */
interface Told {
  dialogue: readonly ChatMessage[];
  /** The memory as it stands in the prompt. */
  memory(): string;
  /** The message to answer: no request goes without it. */
  answered?: ChatMessage | undefined;
}

/**
 * Asks with all that the service may get. If it refuses the request, which costs nothing, the same goes out once more, and
 * then less and less of it. The first answer counts.
 */
export async function askWithLess(
  service: string,
  told: Told,
  ask: (attempt: Attempt) => Promise<string>,
): Promise<string> {
  const { dialogue, memory, answered } = told;
  const withheld = withheldFrom(service);
  let attempts = withheld.nextAttempts(() => [...dialogue, ...rowsOf(memory())]);
  const [first] = attempts;
  let hasSearched = false;
  for (;;) {
    const attempt = attempts.shift()!;
    try {
      const answer = await ask(attempt);
      attempt.learn();
      if (answered) withheld.release([answered]);
      return answer;
    } catch (error) {
      const refusal = likelyRefusedFor(error);
      if (!refusal) throw error;
      if (attempts.length === 0 && !hasSearched) {
        hasSearched = true;
        const isCertain = refusedFor(error) !== undefined;
        attempts = attemptsWithLess(told, withheld, refusal, isCertain);
        if (isCertain && attempt === first) attempts.unshift(attempt);
      }
      if (attempts.length === 0) {
        if (answered) withheld.add([answered], refusal);
        throw error;
      }
      console.warn('[Chat] 服务商不接受这次的请求，换个问法再试：', (error as Error).message);
    }
  }
}

/** `isCertain`: whether the service has said that it is about what was said. */
function attemptsWithLess(
  { dialogue, memory }: Told,
  withheld: Withheld,
  refusal: Refusal,
  isCertain: boolean,
): Attempt[] {
  const isSent = (one: Said) => !withheld.leftOut.has(one);
  const talk = dialogue.filter(isSent);
  const rows = rowsOf(memory()).filter(isSent);
  const all = [talk, ...(rows.length > 0 ? [[...talk, ...rows]] : [])];
  const shares = [...(isCertain ? partsToLeaveOut(talk) : []), ...all].filter((share) => share.length > 0);
  return shares.map((share, at) => {
    // What was left out in vain, the service has hardly refused.
    const inVain = new Set(shares.slice(0, at).flat());
    return {
      leftOut: new Map([...withheld.leftOut, ...share.map((one) => [one, refusal] as const)]),
      mayGuess: false,
      learn: () =>
        withheld.add(
          share.filter((one) => !inVain.has(one)),
          refusal,
        ),
    };
  });
}

/** How many messages she reads at least, unless one of them is refused: the end of a talk is what she needs most. */
const LAST_WORDS = 4;

/**
 * What to leave out before the whole dialogue: what others have written in results that no model has read yet, since that
 * is the likeliest cause; all but the last words, or the older half if there are few.
 */
function partsToLeaveOut(dialogue: readonly ChatMessage[]): (readonly ChatMessage[])[] {
  const results = dialogue.slice(dialogue.findLastIndex((message) => !isObservation(message)) + 1);
  const unread = results.filter(({ foreign }) => foreign !== false);
  const older = dialogue.slice(0, Math.max(dialogue.length / 2, dialogue.length - LAST_WORDS));
  return [unread, older].filter(({ length }) => length < dialogue.length);
}
