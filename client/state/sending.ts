/**
 * The message that is being sent stays in this browser until it is saved, since the page may end before that. The next
 * page gives it back to the composer, unless the server has it.
 */
import { isRecord, parseJson } from '../base/json.ts';
import { parts, saveNow, serverReached } from '../platform/store/index.ts';
import { browserStorage } from '../platform/store/local.ts';
import { findConversation } from './app-state.ts';
import { type ComposerImage, keepUnsent, unsentChanged, unsentIn } from './unsent.ts';

const KEY = 'ostrel_sending';

interface Sending {
  conversationId: string;
  messageId: string;
  text: string;
  picture: ComposerImage | null;
}

/** Runs `send`, which adds the message to its conversation and saves that. */
export function keepWhileSending(sending: Sending, send: () => void) {
  const text = JSON.stringify(sending);
  try {
    browserStorage.setItem(KEY, text);
  } catch {
    // Local storage is forbidden or full.
  }
  keepUnsent();
  send();
  void saveNow().then(() => forget(text));
}

/** Forgets a message, unless another one is being sent by now. */
function forget(text: string) {
  if (stored() === text) browserStorage.removeItem(KEY);
}

function stored(): string {
  try {
    return browserStorage.getItem(KEY) ?? '';
  } catch {
    return '';
  }
}

/** Looks for what the page before this one was sending. Only the server knows whether it was saved. */
export function startGivingBack() {
  const left = stored();
  const sending: unknown = parseJson(left);
  if (!isRecord(sending)) return;
  const ask = async () => {
    // Another tab may have sent it by now.
    if (!(await parts.refresh()) || stored() !== left) return;
    stop();
    giveBack(sending as Sending);
    forget(left);
  };
  const stop = serverReached.add((isThere) => isThere && ask());
  void ask();
}

function giveBack({ conversationId, messageId, text, picture }: Sending) {
  const conversation = findConversation(conversationId);
  if (conversation?.messages.some(({ id }) => id === messageId)) return;
  const unsent = unsentIn(conversation && conversationId);
  unsent.text = [text, unsent.text].filter(Boolean).join('\n');
  unsent.picture ??= picture;
  keepUnsent();
  unsentChanged.call();
}
