/** Knows in which conversations something goes on: a turn, a task, or what leads from one to the other. */
import { port } from '../../base/port.ts';

/** How many turns and tasks are under way, by conversation. */
const underWay = new Map<string, number>();

export const isBusy = (conversationId: string): boolean => underWay.has(conversationId);

/** Nothing is under way any more in a conversation. */
export const cameToRest = port<[conversationId: string]>('[Chat] 收尾时出错:');

/** Runs a turn or a task. */
export async function whileBusy<T>(conversationId: string, work: () => Promise<T>): Promise<T> {
  underWay.set(conversationId, (underWay.get(conversationId) ?? 0) + 1);
  try {
    return await work();
  } finally {
    const others = underWay.get(conversationId)! - 1;
    if (others > 0) underWay.set(conversationId, others);
    else {
      underWay.delete(conversationId);
      cameToRest.call(conversationId);
    }
  }
}
