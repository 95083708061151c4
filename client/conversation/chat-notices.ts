/** Shows what the chat tells the user beside the conversation, whatever they are looking at. */
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../base/errors/presentation.ts';
import { isPictureRefusal } from '../base/errors/reply-errors.ts';
import { VisionFailure } from '../chat/roleplay/vision.ts';
import { chatNotice, type ChatNotice, type TurnKey } from '../chat/services.ts';
import { handleUserInput } from '../chat/turn/answer.ts';
import { turnEvents } from '../chat/turn/turn.ts';
import { tickModel } from '../providers/models/successor.ts';
import { findConversation, getCurrentConversation } from '../state/app-state.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';
import { persistSettings } from '../state/settings/index.ts';
import { switchConversation } from '../state/view.ts';
import { showCustomAlert, showToast } from '../ui/dialogs.ts';
import { alertWithAction, showClientApiError, visionField } from '../ui/error-alert.ts';
import { isUnanswered } from './turns/live-turns.ts';

/** Withdraws what was said about a picture before it was sent: its failure says more, and leads to the same place. */
let failed = new AbortController();

export function startChatNotices() {
  chatNotice.add((notice) => showNotice(notice, failed.signal));
  turnEvents.add((event) => {
    if (event.type !== 'end' || event.outcome !== 'failed') return;
    failed.abort();
    failed = new AbortController();
    showFailure(event.failure, event);
  });
}

function showFailure(failure: unknown, turn: TurnKey) {
  if (failure instanceof VisionFailure) showNotice(failure.alert);
  else if (isAboutPicture(failure)) showNotice({ ...getClientErrorPresentation(failure), isAboutVision: true });
  else if (failure instanceof ClientApiError && failure.successor) offerSuccessor(failure, turn);
  else showClientApiError(failure);
}

/** Offers another model for one that is gone. With it, the message is sent again. */
function offerSuccessor(failure: ClientApiError, { conversationId, messageId }: TurnKey) {
  const { successor: model, provider } = failure;
  const { title, message } = getClientErrorPresentation(failure);
  // A button has no room for a long name, which the message has anyway.
  const action = model.length > 24 ? '换成它' : `换成 ${model}`;
  void alertWithAction(message, title, action, () => {
    const conversation = findConversation(conversationId);
    if (!conversation || !provider) return;
    tickModel(provider.id, model);
    persistSettings();
    const last = lastOfUser(conversation);
    // The user may have written again meanwhile.
    if (last?.id === messageId) void handleUserInput(last, conversation);
  });
}

const lastOfUser = ({ messages }: Conversation) => messages.findLast(({ role }) => role === 'user');

/** The user's last message in the open conversation, if it waits for a reply that no running turn will bring. */
function waitingMessage(): { message: ChatMessage; conversation: Conversation } | null {
  const conversation = getCurrentConversation();
  const message = conversation && lastOfUser(conversation);
  return message && isUnanswered(message.id) ? { message, conversation } : null;
}

export const isMessageWaiting = () => waitingMessage() !== null;

/**
 * Tells the user that something is set up now. If a message of theirs has waited for it, one press leads back to the
 * conversation and sends it again.
 */
export function offerToResend(news: string) {
  const waiting = waitingMessage();
  if (!waiting) return showToast(news, { kind: 'ok' });
  void alertWithAction('刚才的消息还没有收到回复，现在可以重新发送。', news, '重新发送', () => {
    switchConversation(waiting.conversation.id);
    void handleUserInput(waiting.message, waiting.conversation);
  });
}

const isAboutPicture = (failure: unknown) =>
  failure instanceof ClientApiError &&
  failure.imageHint &&
  (failure.code === 'BAD_REQUEST' || isPictureRefusal(failure));

function showNotice({ title, message, isAboutVision }: ChatNotice, signal?: AbortSignal) {
  if (isAboutVision) void alertWithAction(message, title, '去选模型', () => visionField.call(), { signal });
  else void showCustomAlert(message, title);
}
