/** Shows what the chat tells the user beside the conversation, whatever they are looking at. */
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../base/errors/presentation.ts';
import { isPictureRefusal } from '../base/errors/reply-errors.ts';
import { VisionFailure } from '../chat/roleplay/vision.ts';
import { chatNotice, type ChatNotice, type TurnKey } from '../chat/services.ts';
import { handleUserInput } from '../chat/turn/answer.ts';
import { turnEvents } from '../chat/turn/turn.ts';
import { switchChatModel } from '../providers/models/successor.ts';
import { findConversation } from '../state/app-state.ts';
import { showCustomAlert } from '../ui/dialogs.ts';
import { alertWithAction, showClientApiError, visionField } from '../ui/error-alert.ts';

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
    switchChatModel(conversation, { providerId: provider.id, model });
    const last = conversation.messages.findLast(({ role }) => role === 'user');
    // The user may have written again meanwhile.
    if (last?.id === messageId) void handleUserInput(last, conversation);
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
