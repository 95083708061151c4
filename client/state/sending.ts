/**
 * The message that is being sent stays in this browser until it is saved, since the page may end before that. The next
 * page gives it back to the composer, unless the server has it.
 */
import { parts, saveNow, serverReached } from '../platform/store/index.ts';
import { keep, readKept } from '../platform/store/local.ts';
import { findConversation } from './app-state.ts';
import { type ComposerImage, keepUnsent, unsentChanged, unsentIn } from './unsent.ts';

const KEY = 'ostrel_sending';

interface Sending {
  conversationId: string;
  messageId: string;
  text: string;
  picture: ComposerImage | null;
}

const stored = (): Partial<Sending> => readKept(KEY);

/** Runs `send`, which adds the message to its conversation and saves that. */
export function keepWhileSending(sending: Sending, send: () => void) {
  keep(KEY, sending);
  keepUnsent();
  send();
  void saveNow().then(() => forget(sending));
}

/** Forgets a message, unless another one is being sent by now. */
function forget({ messageId }: Sending) {
  if (stored().messageId === messageId) keep(KEY, {});
}

/** Looks for what the page before this one was sending. Only the server knows whether it was saved. */
export function startGivingBack() {
  const left = stored() as Sending;
  if (!left.messageId) return;
  const ask = async () => {
    if (!(await parts.refresh())) return;
    stop();
    // Another tab may have sent it by now.
    if (stored().messageId !== left.messageId) return;
    giveBack(left);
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
