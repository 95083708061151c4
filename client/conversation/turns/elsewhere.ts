/** Whether another page, such as one on another device, has the user's last message answered. */
import type { BeingAnswered } from '../../../common/protocol/relay.ts';
import { type Refusal, ROUTES } from '../../../common/protocol/routes.ts';
import { pause } from '../../base/pause.ts';
import { port } from '../../base/port.ts';
import { hasServer } from '../../platform/edition.ts';
import { askServer } from '../../platform/server/ask.ts';
import { isUnanswered, markUnanswered } from './live-turns.ts';

/** The time between two questions to the server. */
const ASK_MS = 3000;

/** Called when the server has said whether the last message is being answered. */
export const answeringKnown = port<[]>('[Chat] 别处的回复没能显示:');

interface Watch {
  messageId: string;
  isElsewhere: boolean;
}

/** The message at the end of the open conversation, while this page doesn't answer it. */
let watched: Watch | null = null;

export const isAnsweredElsewhere = (messageId: string) => watched?.messageId === messageId && watched.isElsewhere;

/** Follows what becomes of a message, until another one is given. `hasArrived`: the page has just received it. */
export function watchForAnswer(messageId: string | null, hasArrived = false) {
  if (messageId === (watched?.messageId ?? null)) return;
  watched =
    messageId === null ? null : { messageId, isElsewhere: hasArrived && hasServer() && !isUnanswered(messageId) };
  if (watched) void follow(watched);
}

async function follow(watch: Watch) {
  // The server may not have noticed yet that this page waits no more.
  if (isUnanswered(watch.messageId)) await pause(ASK_MS);
  let wasAnswering = watch.isElsewhere;
  do {
    // Once the server is back, the other page goes on by itself.
    const isAnswering = (await isBeingAnswered(watch.messageId)) ?? watch.isElsewhere;
    // The other page may still prepare its request, or pause before the next.
    watch.isElsewhere = isAnswering || wasAnswering;
    wasAnswering = isAnswering;
    if (!watch.isElsewhere) markUnanswered(watch.messageId);
    answeringKnown.call();
    await pause(ASK_MS);
  } while (watch === watched && hasServer());
}

/** Null when the server doesn't say. */
async function isBeingAnswered(message: string): Promise<boolean | null> {
  if (!hasServer()) return false;
  const question = `${ROUTES.answering}?${new URLSearchParams({ message })}`;
  const answer = askServer<BeingAnswered | Refusal>(question, { signal: AbortSignal.timeout(ASK_MS) });
  return answer.then((reply) => reply.ok && reply.isAnswering).catch(() => null);
}
