/** The ways in which the user attaches a picture to a message: choosing, pasting or dropping it. The composer then shows it. */
import { changes } from '../../state/changes.ts';
import { unsentChanged } from '../../state/unsent.ts';
import { showCustomAlert, showToast } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { onFileChosen } from '../../ui/file-input.ts';
import { isPicture } from '../../ui/picture.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import { copiedPictures } from './copied-pictures.ts';
import { attachPicture, isProcessingPicture, pendingComposerImage, removePicture } from './picture.ts';

const fileInput = elements.composerImageInput as HTMLInputElement;
const buttons = [elements.initialComposerImageBtn, elements.composerImageBtn] as HTMLButtonElement[];
const previews = [elements.initialComposerImagePreview!, elements.composerImagePreview!];

/** Lets the user go on writing. */
let focusText = () => {};

export function startPictureInput(focusComposer: () => void) {
  focusText = focusComposer;
  onFileChosen(fileInput, (file) => {
    focusText();
    attach(file);
  });
  for (const input of [elements.initialTextInput!, elements.textInput!]) input.addEventListener('paste', pastePicture);
  for (const place of [elements.initialState!, elements.conversationHistory!, elements.inputBar!]) {
    place.addEventListener('dragover', (event) => holdsFile(event) && event.preventDefault());
    place.addEventListener('drop', takeDropped);
  }
  for (const change of [unsentChanged, changes.view]) change.add(drawPicture);
  drawPicture();
}

export const openComposerImagePicker = () => fileInput.click();

function pastePicture(event: ClipboardEvent) {
  const pictures = copiedPictures(event.clipboardData!);
  if (pictures.length === 0) return;
  event.preventDefault();
  attachFirst(pictures);
}

const holdsFile = ({ dataTransfer }: DragEvent) => dataTransfer!.types.includes('Files');

/** Attaches a dropped picture. The browser itself would open it in the place of this page. */
function takeDropped(event: DragEvent) {
  if (event.defaultPrevented || !holdsFile(event)) return;
  event.preventDefault();
  const files = [...event.dataTransfer!.files];
  const pictures = files.filter(isPicture);
  attachFirst(pictures.length > 0 ? pictures : files);
}

function attachFirst([first, ...others]: readonly File[]) {
  if (first) attach(first);
  if (others.length > 0) showToast('一次只能发一张图片，这次只添加了第一张');
}

function attach(file: File) {
  attachPicture(file).catch((error: Error) =>
    showCustomAlert(error.message || '图片处理失败，请更换一张图片。', '无法添加图片'),
  );
}

/** The pressed button goes with the picture, and the keyboard's place would be lost with it. */
function remove() {
  removePicture();
  focusText();
}

/** Shows the chosen picture in the composer until it is sent. */
function drawPicture() {
  const chip = pictureChip();
  for (const button of buttons) button.disabled = isProcessingPicture();
  for (const preview of previews) {
    preview.classList.toggle('hidden', chip === nothing);
    draw(preview, chip);
  }
}

function pictureChip() {
  // A long screenshot takes seconds.
  if (isProcessingPicture()) return html`<span class="skeleton" role="img" aria-label="正在读取图片"></span>`;
  const image = pendingComposerImage();
  if (!image) return nothing;
  return html`<img src=${image.dataUrls[0]} alt=${image.name || '待发送图片'} /><button
      type="button"
      class="composer-image-remove"
      aria-label="移除图片"
      @mousedown=${keepFocus}
      @click=${remove}
    >
      ×
    </button>`;
}

/** The text field keeps the focus, and a phone its keyboard. */
const keepFocus = (press: Event) => press.preventDefault();
