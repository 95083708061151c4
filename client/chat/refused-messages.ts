/**
 * A service that refuses a message for its content or its length refuses each request that holds it. So the message
 * stays in the conversation, and that service doesn't get it any more.
 */
import { isObservation } from '../../common/agent-results.ts';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { hasOtherCause, isPictureRefusal } from '../base/errors/reply-errors.ts';
import { saveConversations } from '../state/conversations.ts';
import type { ChatMessage, Refusal } from '../state/records.ts';

/** What a request goes without, and why. */
export type LeftOut = ReadonlyMap<ChatMessage, Refusal>;

/**
 * Why a service has refused what it was sent; undefined after any other failure. A model that declines has read it, and
 * may answer the next message.
 */
export function refusedFor(error: unknown): 'content' | 'length' | undefined {
  if (!(error instanceof ClientApiError)) return undefined;
  if (error.code === 'CONTEXT_TOO_LONG') return 'length';
  // Only the service's own check comes with a status.
  return error.code === 'MODEL_DECLINED' && error.status > 0 ? 'content' : undefined;
}

/** Relays refuse with 200, too. Other statuses also come from firewalls, and what was said then must not be forgotten. */
const REFUSING: readonly number[] = [200, 400, 422, 451];

/** Whether a request was refused in words that nobody understands. They may be about what was said in it. */
export const isUnexplained = (error: unknown): boolean =>
  error instanceof ClientApiError &&
  REFUSING.includes(error.status) &&
  error.code !== 'UPSTREAM_UNAVAILABLE' &&
  !hasOtherCause(error.code) &&
  !isPictureRefusal(error);

/** Why a service doesn't get a message in a dialogue; undefined if it gets it. */
export function refusalOf({ refusedBy }: ChatMessage, service: string): Refusal | undefined {
  const refusal = refusedBy?.[service];
  return refusal === 'summary' ? undefined : refusal;
}

/** Whether summaries do without a message. Of one that was too long for a dialogue, they read the beginning. */
export const isLeftOutOfSummaries = ({ refusedBy }: ChatMessage, service: string): boolean =>
  ['content', 'summary'].includes(refusedBy?.[service] ?? '');

export function noteRefused(service: string, refused: LeftOut) {
  for (const [message, refusal] of refused) message.refusedBy = { ...message.refusedBy, [service]: refusal };
  if (refused.size > 0) saveConversations();
}

/** Notes that a service has taken a message, which it may have refused before. */
export function noteTaken(service: string, message: ChatMessage) {
  if (!message.refusedBy?.[service]) return;
  delete message.refusedBy[service];
  saveConversations();
}

/**
 * Asks with the earlier dialogue, and with less and less of it as long as the service refuses the request for its
 * content or length, which costs nothing. Resolves with the answer and what it was given without.
 */
export async function askWithLess(
  dialogue: readonly ChatMessage[],
  ask: (leftOut: LeftOut) => Promise<string>,
): Promise<{ answer: string; leftOut: LeftOut }> {
  const shares = sharesToLeaveOut(dialogue);
  let leftOut: LeftOut = new Map();
  for (;;) {
    try {
      return { answer: await ask(leftOut), leftOut };
    } catch (error) {
      const refusal = refusedFor(error);
      const share = shares.shift();
      if (!refusal || !share) throw error;
      console.warn(`[Chat] 服务商不接受这次的内容（${refusal}），去掉前面的 ${share.length} 条再问一次`);
      leftOut = new Map(share.map((message) => [message, refusal]));
    }
  }
}

/**
 * What to leave out, one after another: what others have written in results that no model has read yet, since that is
 * the likeliest cause; the older half; all.
 */
function sharesToLeaveOut(dialogue: readonly ChatMessage[]): (readonly ChatMessage[])[] {
  const results = dialogue.slice(dialogue.findLastIndex((message) => !isObservation(message)) + 1);
  const unread = results.filter(({ foreign }) => foreign !== false);
  const older = dialogue.slice(0, dialogue.length / 2);
  return [unread, older, dialogue].filter((share) => share.length > 0);
}
