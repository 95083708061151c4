/** Notices and questions to the user: one dialog at a time, whoever asks. */
import { isComposingKey } from './composing.ts';
import { elements } from './elements.ts';
import { oneAtATime } from './one-at-a-time.ts';
import { closeOverlayPanel, giveFocusBack, openOverlayPanel } from './overlay.ts';

export { showToast } from './toast.ts';

/** All texts are shown literally. */
export interface ModalOptions {
  title?: string;
  message?: string;
  /** Asks for a line of text, which then is the answer; null when it was cancelled. */
  input?: boolean;
  defaultValue?: string;
  placeholder?: string;
  confirmText?: string;
  cancelText?: string;
  showCancel?: boolean;
  /** A third button and its answer. */
  altText?: string;
  altValue?: unknown;
}

/** Waits its turn behind the dialogs that were asked for earlier. */
export const showCustomModal = oneAtATime(openCustomModal);

/** Completes with true when it was confirmed. */
export async function showCustomAlert(message: string, title = '提示'): Promise<boolean> {
  return (await showCustomModal({ message, title, showCancel: false })) === true;
}

export async function showCustomConfirm(message: string, title = '确认'): Promise<boolean> {
  return (await showCustomModal({ message, title })) === true;
}

/** Null when it was cancelled. */
export async function showCustomPrompt(message: string, defaultValue = '', placeholder = ''): Promise<string | null> {
  const answer = await showCustomModal({ title: '输入', message, input: true, defaultValue, placeholder });
  return typeof answer === 'string' ? answer : null;
}

async function openCustomModal(options: ModalOptions): Promise<unknown> {
  const modal = elements.customModal;
  if (!modal) {
    console.warn('[Modal] 页面没有对话框，无法显示:', options.title, options.message);
    return null;
  }
  const focusedBefore = document.activeElement;
  fillModal(options);
  openOverlayPanel(modal);
  takeFocus(options);

  const answer = await nextAnswer(options);
  closeOverlayPanel(modal);
  giveFocusBack(focusedBefore);
  return answer;
}

const textField = () => elements.customModalPlainInput as HTMLInputElement;

function fillModal(options: ModalOptions) {
  const { title = '提示', message = '', confirmText = '确定', cancelText = '取消', altText = '', showCancel = true } = options;
  fill(elements.customModalTitle, title);
  fill(elements.customModalMessage, message);
  fill(elements.customModalCancelBtn, showCancel ? cancelText : '');
  fill(elements.customModalAltBtn, altText);
  fill(elements.customModalConfirmBtn, confirmText);
  textField().classList.toggle('hidden', !options.input);
  textField().value = options.defaultValue ?? '';
  textField().placeholder = options.placeholder ?? '';
}

/** A part without a text isn't shown. */
function fill(part: HTMLElement | null, text: string) {
  part!.textContent = text;
  part!.classList.toggle('hidden', !text);
}

/** Without a field the dialog itself takes the keys, and no button: what somebody is typing must not answer it. */
function takeFocus({ input }: ModalOptions) {
  if (input) textField().select();
  else elements.customModal!.querySelector<HTMLElement>('[role="dialog"]')!.focus();
}

/** What the first button or key brings that settles the dialog. */
function nextAnswer({ input, altValue = 'alt' }: ModalOptions): Promise<unknown> {
  const confirmed = () => (input ? textField().value : true);
  const cancelled = () => (input ? null : false);
  const settled = new AbortController();

  return new Promise<unknown>((resolve) => {
    const listen = { signal: settled.signal };
    const answers = [
      [elements.customModalConfirmBtn, confirmed],
      [elements.customModalCancelBtn, cancelled],
      [elements.customModalAltBtn, () => altValue],
    ] as const;
    for (const [button, answer] of answers) {
      button!.addEventListener('click', (event) => {
        // Layers below that close on a click outside of them stay open.
        event.stopPropagation();
        resolve(answer());
      }, listen);
    }
    textField().addEventListener('keydown', (event) => {
      if (isComposingKey(event)) return;
      if (event.key === 'Enter') {
        // Else the press would go on to the button that takes the focus back.
        event.preventDefault();
        resolve(confirmed());
      }
      if (event.key === 'Escape') resolve(cancelled());
    }, listen);
  }).finally(() => settled.abort());
}
