/** Shows what the chat tells the user beside the conversation, whatever they are looking at. */
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../base/errors/presentation.ts';
import { isPictureRefusal } from '../chat/roleplay/image-verdict.ts';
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

const PICTURE_REFUSED: ChatNotice = {
  title: '当前模型看不了图片',
  message: `当前对话模型只能读文字，所以没有回答。

在「图片转述」里选一个能看图的模型，它会先把图片转成文字；或者换一个支持图片的对话模型，再点「重新发送」。`,
  isAboutVision: true,
};

function showFailure(failure: unknown) {
  if (failure instanceof VisionFailure) showNotice(failure.alert);
  else if (failure instanceof ClientApiError && failure.code === 'BAD_REQUEST' && failure.imageHint)
    showNotice(
      isPictureRefusal(failure) ? PICTURE_REFUSED : { ...getClientErrorPresentation(failure), isAboutVision: true },
    );
  else showClientApiError(failure);
}

function showNotice({ title, message, isAboutVision }: ChatNotice) {
  if (isAboutVision) void alertWithAction(message, title, '去选模型', () => visionField.call());
  else void showCustomAlert(message, title);
}
