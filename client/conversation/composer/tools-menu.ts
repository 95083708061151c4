/** The menu behind the plus button of each composer: a picture for the message, and actions on the conversation. */
import { changes } from '../../state/changes.ts';
import { unsentChanged } from '../../state/unsent.ts';
import { controls } from '../../ui/controls.ts';
import { showCustomAlert, showToast } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { onFileChosen } from '../../ui/file-input.ts';
import { isPicture } from '../../ui/picture.ts';
import { closePopup, togglePopup } from '../../ui/popup.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import { openConversationPromptEditor } from '../own-settings/editor.ts';
import { attachPicture, isProcessingPicture, pendingComposerImage, removePicture } from './picture.ts';

const home = {
  button: elements.initialComposerMoreBtn!,
  menu: elements.initialComposerMoreMenu!,
  memory: elements.initialComposerMemoryBtn!,
  prompt: elements.initialComposerPromptBtn!,
  picture: elements.initialComposerImageBtn as HTMLButtonElement,
  preview: elements.initialComposerImagePreview!,
};
const conversation = {
  button: elements.composerMoreBtn!,
  menu: elements.composerMoreMenu!,
  memory: elements.composerMemoryBtn!,
  prompt: elements.composerPromptBtn!,
  picture: elements.composerImageBtn as HTMLButtonElement,
  preview: elements.composerImagePreview!,
};

let write = () => {};

/** `focusText` is called when the user has chosen a picture or removed it, and may go on writing. */
export function startToolsMenu(focusText: () => void) {
  write = focusText;
  const fileInput = elements.composerImageInput as HTMLInputElement;
  for (const { button, menu, memory, prompt, picture } of [home, conversation]) {
    button.addEventListener('click', () => togglePopup(menu, button, { align: 'left', gap: 16 }));
    memory.addEventListener('click', () => controls.summariseMemory.press());
    prompt.addEventListener('click', openConversationPromptEditor);
    picture.addEventListener('click', () => {
      closeComposerToolsMenu();
      fileInput.click();
    });
  }
  onFileChosen(fileInput, (file) => {
    write();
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

/**
 * Attaches a pasted picture. Office programs copy a text also as its picture; then the text is meant. On a Mac, the text
 * beside a copied file is only its name.
 */
function pastePicture(event: ClipboardEvent) {
  const pictures = [...event.clipboardData!.files].filter(isPicture);
  const text = event.clipboardData!.getData('text/plain');
  if (pictures.length === 0 || (text && !text.startsWith(pictures[0]!.name))) return;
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
  write();
}

export function closeComposerToolsMenu() {
  for (const { menu } of [home, conversation]) closePopup(menu);
}

/** Shows the chosen picture in the composer until it is sent. */
function drawPicture() {
  const chip = pictureChip();
  for (const { picture, preview } of [home, conversation]) {
    picture.disabled = isProcessingPicture();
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
