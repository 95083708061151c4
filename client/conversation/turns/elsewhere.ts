/** Whether another page, such as one on another device, has the user's last message answered. */
import { port } from '../../base/port.ts';
import { hasServer } from '../../platform/edition.ts';
import { signOfLife } from '../../platform/server/contact.ts';
import { isUnanswered, markUnanswered } from './live-turns.ts';

/** How long the server may take to tell. One that is out of reach doesn't, nor one from before an update. */
const SILENCE_MS = 6000;

/** Called when the server has said whether the last message is being answered. */
export const answeringKnown = port<[]>('[Chat] 别处的回复没能显示:');

interface Watch {
  messageId: string;
  isElsewhere: boolean;
  /** Whether the server has named the message with its last sign of life. */
  wasNamed: boolean;
  /** Whether the server may still name it because of this page, which waits no more. */
  mayBeOurs: boolean;
}

/** The message at the end of the open conversation, while this page doesn't answer it. */
let watched: Watch | null = null;
let silence: ReturnType<typeof setTimeout> | undefined;

export const isAnsweredElsewhere = (messageId: string) => watched?.messageId === messageId && watched.isElsewhere;

/** Follows what becomes of a message, until another one is given. `hasArrived`: the page has just received it. */
export function watchForAnswer(messageId: string | null, hasArrived = false) {
  if (messageId === (watched?.messageId ?? null)) return;
  clearTimeout(silence);
  watched = null;
  if (messageId === null) return;
  const mayBeOurs = isUnanswered(messageId);
  const isElsewhere = hasArrived && hasServer() && !mayBeOurs;
  watched = { messageId, isElsewhere, wasNamed: isElsewhere, mayBeOurs };
  silence = setTimeout(settle, hasServer() ? SILENCE_MS : 0, watched, false);
}

signOfLife.add(({ answering = [] }) => {
  clearTimeout(silence);
  if (!watched) return;
  if (watched.mayBeOurs) return void (watched.mayBeOurs = false);
  const isNamed = answering.includes(watched.messageId);
  // The other page may still prepare its request, or pause before the next.
  settle(watched, isNamed || watched.wasNamed);
  watched.wasNamed = isNamed;
});

function settle(watch: Watch, isElsewhere: boolean) {
  watch.isElsewhere = isElsewhere;
  if (!isElsewhere) markUnanswered(watch.messageId);
  answeringKnown.call();
}
