/** Notices and questions to the user. Only one dialog is open at a time, and each request waits for those before it. */
import { oneAtATime } from '../base/one-at-a-time.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import { wordEnd } from './composition.ts';
import { isAnsweringUser } from './early-presses.ts';
import { cancelled, DISCARD_QUESTION, takeInsistence, openCustomModal, type ModalOptions } from './modal/modal.ts';

export { showToast } from './toast.ts';

/** How soon after the user's press a dialog opens that nothing has kept waiting. After another one, it comes by itself. */
const AT_ONCE_MS = 100;

interface Request {
  options: ModalOptions;
  /** When the user has asked for the dialog; -Infinity if it comes by itself. */
  askedForAt: number;
}

const showQueuedModal = oneAtATime(async ({ options, askedForAt }: Request) => {
  await wordEnd();
  return openCustomModal({ ...options, isAskedFor: performance.now() - askedForAt < AT_ONCE_MS });
});

/**
 * Shows a dialog, and resolves with the answer. Never rejects: a dialog that can't be shown counts as cancelled. If the
 * user hasn't asked for it, it takes no press before they can have seen it.
 */
export function showCustomModal(options: ModalOptions = {}): Promise<unknown> {
  const { isAskedFor = isAnsweringUser() } = options;
  const request = { options, askedForAt: isAskedFor ? performance.now() : -Infinity };
  return unlessStopped(options.signal, () => showQueuedModal(request)).catch((error) => {
    if (!options.signal?.aborted) console.error('[Modal] 对话框无法显示:', options.title, options.message, error);
    return cancelled(options);
  });
}

/** Shows a notice. Resolves with true when the user has confirmed it. */
export async function showCustomAlert(message: string, title = '提示', options: ModalOptions = {}): Promise<boolean> {
  return (await showCustomModal({ message, title, showCancel: false, ...options })) === true;
}

export async function showCustomConfirm(message: string, title = '确认', options: ModalOptions = {}): Promise<boolean> {
  return (await showCustomModal({ message, title, ...options })) === true;
}

/** Asks for a line of text; null when the user cancels. */
export async function showCustomPrompt(message: string, defaultValue = '', placeholder = ''): Promise<string | null> {
  const answer = await showCustomModal({ title: '输入', message, input: true, defaultValue, placeholder });
  return typeof answer === 'string' ? answer : null;
}

/**
 * Leaves a form. If the user has written something there that would be lost, they are asked first. For all ways out of
 * it but the button that says so, "取消".
 */
export function leaveForm(isWritten: boolean, leave: () => void) {
  if (!isWritten || takeInsistence()) return leave();
  // A phone's back key is no event of the page.
  void showCustomModal({ ...DISCARD_QUESTION, isAskedFor: true }).then((isSure) => isSure === true && leave());
}
