/** Chooses a picture and shows it in the composer until it is sent. */
import { onFileChosen } from '../../ui/picture.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import {
  attachPicture,
  consumePendingComposerImage,
  isProcessingPicture,
  pendingComposerImage,
  pictureChanged,
} from './picture.ts';
import { closeComposerToolsMenu } from './tools-menu.ts';

/**
 * The composer is on the page in two places; both entries and both previews are always updated
 * together.
 */
const menuEntries = [elements.initialComposerImageBtn, elements.composerImageBtn] as HTMLButtonElement[];
const chips = [elements.initialComposerImagePreview!, elements.composerImagePreview!];

export function startPictures() {
  // Both entries open this one input, so a choice takes the same path wherever it began.
  const input = elements.composerImageInput as HTMLInputElement;
  for (const entry of menuEntries) {
    entry.addEventListener('click', () => {
      closeComposerToolsMenu();
      input.click();
    });
  }
  onFileChosen(input, (file) => {
    // The rejection carries a message for the user; the fixed text steps in only when that message
    // is empty.
    attachPicture(file).catch((error: Error) =>
      showCustomAlert(error.message || '图片处理失败，请更换一张图片。', '无法添加图片'),
    );
  });
  pictureChanged.add(drawPicture);
}

function drawPicture() {
  const picture = pendingComposerImage();
  // While a picture is being read, neither entry can be clicked to choose another.
  for (const entry of menuEntries) entry.disabled = isProcessingPicture();
  // Without a picture the chip is `nothing`, so drawing it empties a box that showed one before.
  const chip = picture
    ? html`<img src=${picture.dataUrl} alt=${picture.name || '待发送图片'} /><button
          type="button"
          class="composer-image-remove"
          aria-label="移除图片"
          @click=${() => consumePendingComposerImage()}
        >
          ×
        </button>`
    : nothing;
  for (const box of chips) {
    box.classList.toggle('hidden', !picture);
    draw(box, chip);
  }
}
