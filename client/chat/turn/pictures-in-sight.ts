/** What the model sees of the user's pictures, and how long: until the persona is done with all that was said with them. */
import { isAgentResult } from '../../../common/agent-results.ts';
import { isPictureAddress } from '../../../common/pictures-apart.ts';
import { toBase64 } from '../../base/base64.ts';
import { fetchFromServer } from '../../platform/server/ask.ts';
import { messagesIn } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { forgetSentPictures, keepSentPicture, sentPicture } from '../../state/sent-pictures.ts';
import { lastSaid } from './last-said.ts';
import { cameToRest } from './busy.ts';

/**
 * The picture that came with a message, as large as this browser has it. Rejects with a message for the user when the
 * server has it and doesn't answer.
 */
export async function pictureToSend(
  { id, imageDataUrl }: ChatMessage,
  conversation: Conversation,
): Promise<readonly string[]> {
  const sent = sentPicture(id);
  if (sent || !imageDataUrl) return sent?.dataUrls ?? [];
  // A plug-in has sent it, or another device, or it is from long ago.
  const picture = isPictureAddress(imageDataUrl) ? await fetchPicture(imageDataUrl) : imageDataUrl;
  if (!picture) return [];
  const dataUrls = [picture];
  keepSentPicture(id, { conversationId: conversation.id, dataUrls });
  return dataUrls;
}

/** Fetches a picture that a page has left on the server; empty if it has been deleted there. */
async function fetchPicture(address: string): Promise<string> {
  const response = await fetchFromServer(address);
  if (response.status === 404) return '';
  if (!response.ok) throw new Error(`图片没能取回来（HTTP ${response.status}），请重新发送`);
  return `data:${response.headers.get('content-type')};base64,${toBase64(new Uint8Array(await response.arrayBuffer()))}`;
}

/** The conversations in which a task goes on with the user's answer. */
const waiting = new Set<string>();

// While anything is under way, the pictures stay: the user's next message may interrupt a task, and the reply to that may
// take it up again.
cameToRest.add((conversationId) => {
  const isWaiting = waiting.delete(conversationId);
  if (!isWaiting && isDone(conversationId)) forgetSentPictures((picture) => picture.conversationId === conversationId);
});

/** Call this from a task that waits for the user's answer: its picture is needed for what follows. */
export const keepPicturesForAnswer = (conversationId: string) => void waiting.add(conversationId);

/**
 * Whether the persona has had the last word. After a failure or a stop, of which a notice of the system may tell, the user
 * can have her go on.
 */
function isDone(conversationId: string): boolean {
  const last = lastSaid(messagesIn(conversationId));
  return !last || (last.role === 'ai' && !isAgentResult(last));
}
