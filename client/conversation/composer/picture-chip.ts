/** Chooses a picture and shows it beside the line until it is sent. */
import { build } from '../../ui/build.ts';
import { onFileChosen } from '../../ui/choose-file.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import {
  attachPicture,
  consumePendingComposerImage,
  isProcessingPicture,
  pendingComposerImage,
  pictureChanged,
} from './picture.ts';
import { closeComposerToolsMenu } from './tools-menu.ts';

const rows = [elements.initialComposerImageBtn, elements.composerImageBtn] as HTMLButtonElement[];
const chips = [elements.initialComposerImagePreview!, elements.composerImagePreview!];

export function startPictures() {
  const input = elements.composerImageInput as HTMLInputElement;
  for (const row of rows) {
    row.addEventListener('click', () => {
      closeComposerToolsMenu();
      input.click();
    });
  }
  onFileChosen(input, (file) => {
    attachPicture(file).catch((error: Error) =>
      showCustomAlert(error.message || '图片处理失败，请更换一张图片。', '无法添加图片'),
    );
  });
  pictureChanged.add(drawPicture);
}

function drawPicture() {
  const picture = pendingComposerImage();
  for (const row of rows) row.disabled = isProcessingPicture();
  for (const chip of chips) {
    chip.classList.toggle('hidden', !picture);
    chip.replaceChildren(...(picture ? [thumbnail(picture.dataUrl, picture.name), removeButton()] : []));
  }
}

const thumbnail = (src: string, name: string) => Object.assign(build('img', ''), { src, alt: name || '待发送图片' });

function removeButton(): HTMLElement {
  const button = build('button', 'composer-image-remove', '×');
  button.type = 'button';
  button.ariaLabel = '移除图片';
  button.addEventListener('click', () => consumePendingComposerImage());
  return button;
}
