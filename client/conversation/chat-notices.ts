/** Shows what the chat tells the user beside the conversation, whatever they are looking at. */
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../base/errors/presentation.ts';
import { isPictureRefusal } from '../base/errors/reply-errors.ts';
import { VisionFailure } from '../chat/roleplay/vision.ts';
import { chatNotice, type ChatNotice, type TurnKey } from '../chat/services.ts';
import { handleUserInput } from '../chat/turn/answer.ts';
import { turnEvents } from '../chat/turn/turn.ts';
import { tickModel } from '../providers/models/successor.ts';
import { findConversation } from '../state/app-state.ts';
import { messagesHere } from '../state/conversation-records.ts';
import { lastOpenConversation } from '../state/conversations.ts';
import type { Conversation } from '../state/records.ts';
import { persistSettings } from '../state/settings/index.ts';
import { switchConversation } from '../state/view.ts';
import { showCustomAlert, showToast } from '../ui/dialogs.ts';
import { alertWithAction, showClientApiError, visionField } from '../ui/error-alert.ts';
import { isAnsweredElsewhere } from './turns/elsewhere.ts';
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
    if (!findConversation(conversationId) || !provider) return;
    tickModel(provider.id, model);
    persistSettings();
    resend(conversationId, messageId);
  });
}

/** The message at the end of a conversation, if it waits for a reply that nobody is about to give. */
function waitingMessage(conversation: Conversation | null) {
  const last = conversation && messagesHere(conversation).at(-1);
  return last?.role === 'user' && isUnanswered(last.id) && !isAnsweredElsewhere(last.id) ? last : null;
}

/** Sends a message again, unless it was answered meanwhile, or the user has written another. */
function resend(conversationId: string, messageId: string) {
  const conversation = findConversation(conversationId);
  const message = waitingMessage(conversation);
  if (message?.id === messageId) void handleUserInput(message, conversation);
}

export const isMessageWaiting = () => waitingMessage(lastOpenConversation()) !== null;

/**
 * Tells the user that something is set up now. If a message of theirs has waited for it, one press leads back to the
 * conversation and sends it again.
 */
export function offerToResend(news: string) {
  const conversation = lastOpenConversation();
  const message = waitingMessage(conversation);
  if (!conversation || !message) return showToast(news, { kind: 'ok' });
  void alertWithAction('刚才的消息还没有收到回复，现在可以重新发送。', news, '重新发送', () => {
    switchConversation(conversation.id);
    resend(conversation.id, message.id);
  });
}

const isAboutPicture = (failure: unknown) =>
  failure instanceof ClientApiError &&
  failure.imageHint &&
  (failure.code === 'BAD_REQUEST' || isPictureRefusal(failure));

function showNotice({ title, message, isAboutVision }: ChatNotice, signal?: AbortSignal) {
  if (isAboutVision) void alertWithAction(message, title, '去选模型', () => visionField.call(), { signal });
  else void showCustomAlert(message, title, { plain: true });
}
