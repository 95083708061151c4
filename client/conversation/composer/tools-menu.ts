/** The menu behind the plus button of each composer: a picture for the message, and actions on the conversation. */
import { changes } from '../../state/changes.ts';
import { unsentChanged } from '../../state/unsent.ts';
import { controls } from '../../ui/controls.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { onFileChosen } from '../../ui/file-input.ts';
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

/** `chosen` is called when the user has chosen a picture, which is still to be read. */
export function startToolsMenu(chosen: () => void) {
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
    chosen();
    attach(file);
  });
  for (const input of [elements.initialTextInput!, elements.textInput!]) input.addEventListener('paste', pastePicture);
  for (const change of [unsentChanged, changes.view]) change.add(drawPicture);
  drawPicture();
}

/** Attaches a pasted picture. Office programs copy a text also as its picture; then the text is meant. */
function pastePicture(event: ClipboardEvent) {
  const { files, types } = event.clipboardData!;
  const picture = [...files].find(({ type }) => type.startsWith('image/'));
  if (!picture || types.includes('text/plain')) return;
  event.preventDefault();
  attach(picture);
}

function attach(file: File) {
  attachPicture(file).catch((error: Error) =>
    showCustomAlert(error.message || '图片处理失败，请更换一张图片。', '无法添加图片'),
  );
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
      @click=${removePicture}
    >
      ×
    </button>`;
}

/** Whoever removes the picture goes on writing: the button would take the focus with it. */
const keepFocus = (press: Event) => press.preventDefault();
