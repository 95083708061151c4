/** The two composers, one on the home view and one below the conversation, and how messages are sent from them. */
import { isServiceKey } from '../../../common/services.ts';
import { generateId } from '../../base/ids.ts';
import { handleUserInput } from '../../chat/turn/answer.ts';
import { showWaitingReplies } from '../../chat/turn/deliver.ts';
import { activeReplyAborts, isReplying, stopAiReply, turnEvents } from '../../chat/turn/turn.ts';
import { leaving } from '../../platform/store/index.ts';
import { state, getCurrentConversation } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { messagesHere } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { keepWhileSending, startGivingBack } from '../../state/sending.ts';
import { keepSentPicture } from '../../state/sent-pictures.ts';
import { keepUnsent, openUnsent, type Unsent, unsentChanged } from '../../state/unsent.ts';
import { leavePage, view, switchConversation } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { alertWithAction, gapField } from '../../ui/error-alert.ts';
import { forgetTyping } from '../../ui/field-history.ts';
import { isComposingKey, isTouching } from '../../ui/keyboard.ts';
import { refreshAutoConversationTitle } from '../lifecycle/auto-title.ts';
import { beginConversation } from '../lifecycle/conversations.ts';
import {
  consumePendingComposerImage,
  isProcessingPicture,
  pendingComposerImage,
  attachComposerImageToMessage,
} from './picture.ts';
import { startPictureInput } from './picture-input.ts';
import { startToolsMenu } from './tools-menu.ts';

/**
 * How long a click on the microphone is ignored after a reply: it may have been meant for the stop button, which was at
 * the same place.
 */
const DOUBLE_TAP_MS = 500;
let submittedAt = -DOUBLE_TAP_MS;
let repliedAt = -DOUBLE_TAP_MS;

const home = {
  input: elements.initialTextInput as HTMLTextAreaElement,
  button: elements.initialSendBtn as HTMLButtonElement,
  microphone: elements.initialState!.querySelector<HTMLElement>('.mic-btn')!,
  /** The text that the field was last given, or that was last read there. */
  known: '',
};
const conversation = {
  input: elements.textInput as HTMLTextAreaElement,
  button: elements.conversationSendBtn as HTMLButtonElement,
  microphone: elements.inputBar!.querySelector<HTMLElement>('.mic-btn')!,
  known: '',
};

/** What waits in the composer that shows. */
let unsent = openUnsent();

export function startComposer() {
  for (const { input, button, microphone } of [home, conversation]) {
    input.addEventListener('input', () => {
      // The other field gets its text only when the view changes. In Chromium, Ctrl+Z takes back what was typed since the
      // page last replaced any text, which would otherwise be one letter.
      readFields();
      keepUnsent();
      updateComposerSendVisibility();
      // The send button may have just taken some of the field's width, and moved the last line out of sight.
      if (input.selectionEnd === input.value.length) input.scrollTop = input.scrollHeight;
    });
    input.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.shiftKey || isComposingKey(event)) return;
      event.preventDefault();
      // The key may have been pressed for a word of the input method.
      if (!event.repeat) submit();
    });
    // The text field keeps the focus, and a phone its keyboard.
    for (const pressed of [button, microphone])
      pressed.addEventListener('mousedown', (event) => event.preventDefault());
    button.addEventListener('click', ({ timeStamp }) => {
      if (!isStopButton()) {
        submittedAt = timeStamp;
        submit();
      } else if (timeStamp - submittedAt > DOUBLE_TAP_MS) stopAiReply();
    });
    microphone.addEventListener(
      'click',
      ({ timeStamp }) => timeStamp - repliedAt > DOUBLE_TAP_MS && controls.microphone.press(),
    );
    for (const event of ['pointerdown', 'focus']) input.addEventListener(event, unlock);
  }
  // This button leads the keyboard past all conversations and messages.
  document.getElementById('toComposerBtn')!.addEventListener('click', () => {
    leavePage();
    shown().input.focus();
  });
  startToolsMenu();
  startPictureInput(focusComposer);
  turnEvents.add((event) => {
    const { type } = event;
    // After a failure, a dialog covers the buttons, and whoever stops a reply has pressed already.
    if (type === 'voice' || (type === 'end' && event.outcome === 'replied')) repliedAt = performance.now();
    if (type === 'begin' || type === 'voice' || type === 'end') updateComposerSendVisibility();
  });
  for (const change of [changes.view, unsentChanged]) change.add(showUnsent);
  changes.view.add(() => {
    syncComposerPlaceholder();
    // The field is visible, and has a height, once all listeners have handled the change of view.
    queueMicrotask(updateComposerSendVisibility);
  });
  syncComposerPlaceholder();
  leaving.add(() => {
    readFields();
    keepUnsent();
  });
  showUnsent();
  startGivingBack();
}

/** Lets the user write, except after a touch: a phone's keyboard would cover what they want to see. */
export function focusComposer() {
  if (!isTouching()) shown().input.focus();
}

/** Takes what the fields hold. Plug-ins may write into them without an event. */
function readFields() {
  const changed = [shown(), home, conversation].find(({ input, known }) => input.value !== known);
  if (!changed) return;
  unsent.text = changed.input.value;
  for (const composer of [home, conversation]) composer.known = composer.input.value;
}

function fillFields() {
  for (const composer of [home, conversation]) {
    composer.known = unsent.text;
    if (composer.input.value !== unsent.text) composer.input.value = unsent.text;
  }
}

/** Shows what is unsent in the open conversation, in both fields. */
function showUnsent() {
  readFields();
  const before = unsent;
  unsent = openUnsent();
  if (unsent !== before) forgetTyping(home.input, conversation.input);
  fillFields();
  updateComposerSendVisibility();
}

/** Makes both text fields writable. They are read-only until first used, so that no password manager fills them. */
function unlock() {
  for (const { input } of [home, conversation]) input.readOnly = false;
}

const shown = () => (view.chat === 'home' ? home : conversation);

function submit() {
  const { input, button } = shown();
  // After a tap on the button alone, the phone's keyboard stays closed.
  const isWriting = document.activeElement === input || document.activeElement === button;
  showUnsent();
  const written = unsent;
  const { text } = written;
  written.text = '';
  fillFields();
  if (isServiceKey(text.trim())) explainKey();
  else if (!submitText(text)) written.text = text;
  else if (isWriting) conversation.input.focus();
  showUnsent();
}

/**
 * A key that is sent as a message would stay in the conversation, and reach whichever service answers. In the field, it
 * would become part of the next message.
 */
function explainKey() {
  keepUnsent();
  const message = '这是服务商的 Key，不是要对她说的话，所以没有发出去。请把它粘贴到模型的设置里。';
  void alertWithAction(message, 'Key 不填在这里', '去填 Key', () => gapField.call({ kind: 'chat', id: '' }));
}

/**
 * Sends what the user has said, if they still have that conversation before them. Otherwise, or when nothing can be sent
 * now, the words are added to what is unsent there: sending them would close what the user has opened meanwhile.
 */
export function takeSpokenWords(words: string, spokenIn: Unsent) {
  const focused = document.activeElement;
  const isStillThere = spokenIn === openUnsent() && !view.page && !view.cover;
  if (isStillThere && processVoiceInput(words)) {
    if (focused === home.input) conversation.input.focus();
    if (focused === home.microphone) conversation.microphone.focus();
    return;
  }
  showUnsent();
  spokenIn.text = [spokenIn.text, words].filter(Boolean).join(' ');
  showUnsent();
  keepUnsent();
}

/** A text that is sent again within this time was sent twice by accident. */
const REPEAT_MS = 900;
/** How much of a picture's data is compared to tell two pictures apart. */
const PICTURE_KEY_LENGTH = 96;

const recentSubmitKeys = new Map<string, number>();

/** Whether a text may be sent, because it wasn't sent just now. Typed and spoken texts count separately. */
export function claimMessageSubmission(text: string, channel = 'text'): boolean {
  const now = performance.now();
  for (const [key, time] of recentSubmitKeys) {
    if (now - time >= REPEAT_MS) recentSubmitKeys.delete(key);
  }
  const key = `${channel}:${text.trim()}`;
  if (recentSubmitKeys.has(key)) return false;
  recentSubmitKeys.set(key, now);
  return true;
}

/**
 * Sends a text with the attached picture. Returns false when nothing was sent; the text should then stay in its field.
 */
export function submitText(text: string, channel = 'text'): boolean {
  const picture = pendingComposerImage()?.dataUrls.at(-1) ?? '';
  if (isProcessingPicture() || !(text.trim() || picture)) return false;
  if (!claimMessageSubmission(text.trim() || picture.slice(-PICTURE_KEY_LENGTH), channel)) return false;
  sendMessage(text);
  return true;
}

/** Sends recognised speech. Returns whether it was sent. */
export const processVoiceInput = (text: string): boolean => text.trim() !== '' && submitText(text, 'voice');

/** Sends a message to the open conversation, or to a new one. */
function sendMessage(text: string) {
  const picture = consumePendingComposerImage();
  const message = attachComposerImageToMessage(userMessage(text), picture);
  const to = getCurrentConversation() ?? beginConversation();
  if (picture) keepSentPicture(message.id, { conversationId: to.id, dataUrls: picture.dataUrls });
  keepWhileSending({ conversationId: to.id, messageId: message.id, text, picture }, () => postMessage(message, to));
}

export const userMessage = (text: string): ChatMessage => ({
  id: generateId(),
  role: 'user',
  text: text.trim(),
  timestamp: new Date().toLocaleTimeString(),
});

/** Adds a message of the user to a conversation, asks for the reply, and opens the conversation. */
export function postMessage(message: ChatMessage, conversation: Conversation) {
  showWaitingReplies();
  messagesHere(conversation).push(message);
  void refreshAutoConversationTitle(conversation);
  void handleUserInput(message, conversation);
  switchConversation(conversation.id);
}

/**
 * Whether a press on the send button stops the running replies. Beside one in another conversation, the user may send
 * what they have written here.
 */
const isStopButton = () => activeReplyAborts.size > 0 && (isReplying(state.currentConversationId) || !hasUnsent());

const hasUnsent = () => pendingComposerImage() !== null || shown().input.value.trim() !== '';

/** Shows, hides and labels the send buttons. */
function updateComposerSendVisibility() {
  const isStopping = isStopButton();
  const isVisible = isStopping || hasUnsent();
  const label = isStopping ? '停止生成' : '发送';
  for (const { input, button } of [home, conversation]) {
    if (!isVisible && document.activeElement === button) input.focus();
    button.classList.toggle('is-hidden', !isVisible);
    button.classList.toggle('is-stopping', isStopping);
    button.disabled = isProcessingPicture();
    button.ariaBusy = String(isProcessingPicture());
    button.ariaHidden = String(!isVisible);
    button.tabIndex = isVisible ? 0 : -1;
    if (button.title !== label) labelButton(button, label, isStopping);
    fitHeight(input);
  }
}

function labelButton(button: HTMLElement, label: string, isStopping: boolean) {
  button.title = label;
  button.ariaLabel = label;
  button.querySelector('use')!.setAttribute('href', isStopping ? '#i-pause' : '#i-arrow-r');
  const words = button.querySelector('.send-label');
  if (words) words.textContent = isStopping ? '停止' : '发送';
}

/** Grows a field with its text in browsers whose style sheets can't. */
function fitHeight(input: HTMLTextAreaElement) {
  if (CSS.supports('field-sizing', 'content')) return;
  const { style, offsetHeight: room } = input;
  // A hidden field has no height.
  if (room === 0) return void (style.height = 'auto');
  // Its room stays while it is measured. The messages above would take it for a moment, and be scrolled by the browser.
  style.height = '0';
  style.marginBottom = `${room}px`;
  const { scrollHeight, offsetHeight, clientHeight } = input;
  style.height = `${scrollHeight + offsetHeight - clientHeight}px`;
  style.marginBottom = '';
}

function syncComposerPlaceholder() {
  conversation.input.placeholder = view.narrow ? '和欧丝翠说点什么…' : '和欧丝翠说点什么...（Enter 发送）';
}
