/** The two composers: one on the home view, one below the conversation. */
import { activeReplyAborts, stopAiReply, turnEvents } from '../../chat/turn/index.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { leavePage, view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { onFileChosen } from '../../ui/file-input.ts';
import { isComposingKey } from '../../ui/keyboard.ts';
import { dropStrayClicks } from '../../ui/stray-clicks.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import { keepPlace, leftOff } from '../left-off.ts';
import {
  attachPicture,
  consumePendingComposerImage,
  isProcessingPicture,
  pendingComposerImage,
  pictureChanged,
} from './picture.ts';
import { processVoiceInput, submitText } from './submit.ts';
import { closeComposerToolsMenu, startToolsMenu } from './tools-menu.ts';

/** The send button becomes the stop button, and then the microphone. A click this soon was meant for the button before. */
const DOUBLE_TAP_MS = 500;
let submittedAt = -DOUBLE_TAP_MS;
let repliedAt = -DOUBLE_TAP_MS;

const home = {
  input: elements.initialTextInput as HTMLTextAreaElement,
  button: elements.initialSendBtn as HTMLButtonElement,
  microphone: elements.initialState!.querySelector<HTMLElement>('.mic-btn')!,
};
const conversation = {
  input: elements.textInput as HTMLTextAreaElement,
  button: elements.conversationSendBtn as HTMLButtonElement,
  microphone: elements.inputBar!.querySelector<HTMLElement>('.mic-btn')!,
};

export function startComposer() {
  for (const { input, button, microphone } of [home, conversation]) {
    input.addEventListener('input', updateComposerSendVisibility);
    input.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.shiftKey || isComposingKey(event)) return;
      event.preventDefault();
      submit();
    });
    // The field keeps the focus, and a phone its keyboard.
    for (const pressed of [button, microphone])
      pressed.addEventListener('mousedown', (event) => event.preventDefault());
    button.addEventListener('click', ({ timeStamp }) => {
      if (activeReplyAborts.size === 0) {
        submittedAt = timeStamp;
        submit();
      } else if (timeStamp - submittedAt > DOUBLE_TAP_MS) stopAiReply();
    });
    microphone.addEventListener(
      'click',
      ({ timeStamp }) => timeStamp - repliedAt > DOUBLE_TAP_MS && controls.microphone.press(),
    );
    dropStrayClicks(microphone.parentElement!);
    for (const event of ['pointerdown', 'focus']) input.addEventListener(event, unlock);
  }
  // A shortcut for the keyboard, past all conversations and messages.
  document.getElementById('toComposerBtn')!.addEventListener('click', () => {
    leavePage();
    shown().input.focus();
  });
  startToolsMenu();
  startPictures();
  pictureChanged.add(updateComposerSendVisibility);
  turnEvents.add((event) => {
    const { type } = event;
    // After a failure a dialog lies above the buttons, and whoever stops a reply has pressed already.
    if (type === 'voice' || (type === 'end' && event.outcome === 'replied')) repliedAt = performance.now();
    if (type === 'begin' || type === 'voice' || type === 'end') updateComposerSendVisibility();
  });
  changes.view.add(() => {
    syncComposerPlaceholder();
    moveDraft();
  });
  syncComposerPlaceholder();
  keepPlace(() => shown().input.value);
  if (leftOff) shown().input.value = leftOff.draft;
  updateComposerSendVisibility();
}

/** Both fields are read-only until first used, so that no password manager fills them. */
function unlock() {
  for (const { input } of [home, conversation]) input.readOnly = false;
}

const shown = () => (view.chat === 'home' ? home : conversation);

function submit() {
  const { input, button } = shown();
  // After a tap on the button alone, the phone's keyboard stays closed.
  const isWriting = document.activeElement === input || document.activeElement === button;
  const text = input.value;
  input.value = '';
  if (!submitText(text)) input.value = text;
  else if (isWriting) conversation.input.focus();
  updateComposerSendVisibility();
}

/**
 * Sends what the user has said to a conversation. What can't be sent now, or was said to another
 * conversation than the open one, is left in the text field, after what is typed there.
 */
export function takeSpokenWords(words: string, conversationId: string | null) {
  const focused = document.activeElement;
  if (conversationId === state.currentConversationId && processVoiceInput(words)) {
    if (focused === home.input) conversation.input.focus();
    if (focused === home.microphone) conversation.microphone.focus();
    return;
  }
  const { input } = shown();
  input.value = [input.value, words].filter(Boolean).join(' ');
  updateComposerSendVisibility();
}

/** Moves the unsent text into the composer that shows now. */
function moveDraft() {
  const other = shown() === home ? conversation : home;
  if (!other.input.value) return;
  shown().input.value ||= other.input.value;
  other.input.value = '';
  // The field is visible, and has a height, once all listeners have handled the change of view.
  queueMicrotask(updateComposerSendVisibility);
}

/** While a reply runs, the send buttons stop it. */
function updateComposerSendVisibility() {
  const isReplying = activeReplyAborts.size > 0;
  for (const { input, button } of [home, conversation]) {
    const isVisible = isReplying || pendingComposerImage() !== null || input.value.trim() !== '';
    const label = isReplying ? '停止生成' : '发送';
    if (!isVisible && document.activeElement === button) input.focus();
    button.classList.toggle('is-hidden', !isVisible);
    button.classList.toggle('is-stopping', isReplying);
    button.disabled = isProcessingPicture();
    button.ariaBusy = String(isProcessingPicture());
    button.ariaHidden = String(!isVisible);
    button.tabIndex = isVisible ? 0 : -1;
    button.title = label;
    button.ariaLabel = label;
    button.querySelector('use')!.setAttribute('href', isReplying ? '#i-pause' : '#i-arrow-r');
    const words = button.querySelector('.send-label');
    if (words) words.textContent = isReplying ? '停止' : '发送';
    fitHeight(input);
  }
}

/** For browsers in which the style sheet can't grow a field with its text. */
function fitHeight(input: HTMLTextAreaElement) {
  if (CSS.supports('field-sizing', 'content')) return;
  input.style.height = 'auto';
  const { scrollHeight, offsetHeight, clientHeight } = input;
  // A hidden field has no height.
  if (offsetHeight > 0) input.style.height = `${scrollHeight + offsetHeight - clientHeight}px`;
}

function syncComposerPlaceholder() {
  conversation.input.placeholder = view.narrow ? '和欧丝翠说点什么…' : '和欧丝翠说点什么...（Enter 发送）';
}

/** Chooses a picture and shows it in the composer until it is sent. */
const menuEntries = [elements.initialComposerImageBtn, elements.composerImageBtn] as HTMLButtonElement[];
const chips = [elements.initialComposerImagePreview!, elements.composerImagePreview!];

function startPictures() {
  const input = elements.composerImageInput as HTMLInputElement;
  for (const entry of menuEntries) {
    entry.addEventListener('click', () => {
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
  for (const entry of menuEntries) entry.disabled = isProcessingPicture();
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
