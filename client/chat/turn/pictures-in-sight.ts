/** How long the model sees the user's pictures: until the persona is done with all that was said with them. */
import { port } from '../../base/port.ts';
import { findConversation } from '../../state/app-state.ts';
import { forgetSentPictures } from '../../state/sent-pictures.ts';
import { isAgentResult, lastSaid } from './agent-results.ts';

/** How many turns and tasks are under way, by conversation. */
const underWay = new Map<string, number>();
/** The conversations in which a task goes on with the user's answer. */
const waiting = new Set<string>();

/** Whether a turn or a task goes on in a conversation, also between a reply and the first step that it asks for. */
export const isUnderWay = (conversationId: string): boolean => underWay.has(conversationId);

/** Nothing is under way any more in a conversation. */
export const cameToRest = port<[]>('[Chat] 收尾时出错:');

/**
 * Runs a turn or a task. While any is under way in a conversation, its pictures stay: the user's next message may
 * interrupt a task, and the reply to that may take it up again.
 */
export async function withPicturesInSight<T>(conversationId: string, work: () => Promise<T>): Promise<T> {
  underWay.set(conversationId, (underWay.get(conversationId) ?? 0) + 1);
  try {
    return await work();
  } finally {
    const others = underWay.get(conversationId)! - 1;
    if (others > 0) underWay.set(conversationId, others);
    else {
      underWay.delete(conversationId);
      cameToRest.call();
      const isWaiting = waiting.delete(conversationId);
      if (!isWaiting && isDone(conversationId))
        forgetSentPictures((picture) => picture.conversationId === conversationId);
    }
  }
}

/** Call this from a task that waits for the user's answer: its picture is needed for what follows. */
export const keepPicturesForAnswer = (conversationId: string) => void waiting.add(conversationId);

/**
 * Whether the persona has had the last word. After a failure or a stop, of which a notice of the system may tell, the user
 * can have her go on.
 */
function isDone(conversationId: string): boolean {
  const last = lastSaid(findConversation(conversationId)?.messages ?? []);
  return !last || (last.role === 'ai' && !isAgentResult(last));
}
