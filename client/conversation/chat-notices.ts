/** Shows what the chat tells the user beside the conversation, whatever they are looking at. */
import { chatNotice } from '../chat/notices.ts';
import { VisionFailure } from '../chat/roleplay/vision.ts';
import { turnEvents } from '../chat/turn/index.ts';
import { showCustomAlert } from '../ui/dialogs.ts';
import { showClientApiError } from '../ui/error-alert.ts';

export function startChatNotices() {
  chatNotice.add(({ title, message }) => void showCustomAlert(message, title));
  turnEvents.add((event) => {
    if (event.type === 'end' && event.outcome === 'failed') showFailure(event.failure);
  });
}

function showFailure(failure: unknown) {
  if (failure instanceof VisionFailure) void showCustomAlert(failure.alert.message, failure.alert.title);
  else showClientApiError(failure);
}
