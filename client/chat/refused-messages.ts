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
  let attempts = withheld.attempts(() => [...dialogue, ...rowsOf(memory())]);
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
      const cause = refusedFor(error);
      if (!cause && !isUnexplained(error)) throw error;
      const refusal = cause ?? 'content';
      if (attempts.length === 0 && !hasSearched) {
        hasSearched = true;
        attempts = attemptsWithLess(told, withheld, cause);
        if (cause && attempt === first) attempts.unshift(attempt);
      }
      if (attempts.length === 0) {
        if (answered) withheld.add([answered], refusal);
        throw error;
      }
      console.warn('[Chat] 服务商不接受这次的请求，换个问法再试：', (error as Error).message);
    }
  }
}

/** `cause` is missing where nobody understands the refusal. */
function attemptsWithLess({ dialogue, memory }: Told, withheld: Withheld, cause?: Refusal): Attempt[] {
  const isSent = (one: Said) => !withheld.leftOut.has(one);
  const all = sharesToLeaveOut(dialogue.filter(isSent), rowsOf(memory()).filter(isSent));
  // One request more shows whether such words are about what was said.
  const shares = cause ? all : all.slice(-1);
  const refusal = cause ?? 'content';
  return shares.map((share, at) => {
    // What was left out in vain, the service has hardly refused.
    const inVain = new Set(shares.slice(0, at).flat());
    return {
      leftOut: new Map([...withheld.leftOut, ...share.map((one) => [one, refusal] as const)]),
      mayGuess: false,
      learn: () => {
        const suspects = share.filter((one) => !inVain.has(one));
        withheld.add(suspects, refusal);
        withheld.hasLittleRoom ||= refusal === 'length';
      },
    };
  });
}

/**
 * What to leave out, one after another: what others have written in results that no model has read yet, since that is
 * the likeliest cause; the older half; all, and the memory with it.
 */
function sharesToLeaveOut(dialogue: readonly ChatMessage[], rows: readonly string[]): (readonly Said[])[] {
  const results = dialogue.slice(dialogue.findLastIndex((message) => !isObservation(message)) + 1);
  const unread = results.filter(({ foreign }) => foreign !== false);
  const older = dialogue.slice(0, dialogue.length / 2);
  const some = [unread, older].filter(({ length }) => length < dialogue.length);
  return [...some, [...dialogue, ...rows]].filter((share) => share.length > 0);
}
