/** Shows what the chat tells the user beside the conversation, whatever they are looking at. */
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../base/errors/presentation.ts';
import { isPictureRefusal } from '../base/errors/reply-errors.ts';
import { VisionFailure } from '../chat/roleplay/vision.ts';
import { chatNotice, type ChatNotice } from '../chat/services.ts';
import { turnEvents } from '../chat/turn/turn.ts';
import { showCustomAlert } from '../ui/dialogs.ts';
import { alertWithAction, showClientApiError, visionField } from '../ui/error-alert.ts';

export function startChatNotices() {
  chatNotice.add(showNotice);
  turnEvents.add((event) => {
    if (event.type === 'end' && event.outcome === 'failed') showFailure(event.failure);
  });
}

function showFailure(failure: unknown) {
  if (failure instanceof VisionFailure) showNotice(failure.alert);
  else if (isAboutPicture(failure)) showNotice({ ...getClientErrorPresentation(failure), isAboutVision: true });
  else showClientApiError(failure);
}

const isAboutPicture = (failure: unknown) =>
  failure instanceof ClientApiError &&
  failure.imageHint &&
  (failure.code === 'BAD_REQUEST' || isPictureRefusal(failure));

function showNotice({ title, message, isAboutVision }: ChatNotice) {
  if (isAboutVision) void alertWithAction(message, title, '去选模型', () => visionField.call());
  else void showCustomAlert(message, title);
}
