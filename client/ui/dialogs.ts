/** Notices and questions to the user: one dialog at a time, whoever asks. */
import { unlessStopped } from '../base/unless-stopped.ts';
import { cancelled, openCustomModal } from './modal/modal.ts';
import { oneAtATime } from './modal/one-at-a-time.ts';
import type { ModalOptions } from './modal/options.ts';

export type { ModalOptions } from './modal/options.ts';
export { showToast } from './toast.ts';

const askInTurn = oneAtATime(openCustomModal);

/** Waits its turn behind the dialogs that were asked for earlier. What can't be asked counts as cancelled. */
export function showCustomModal(options: ModalOptions = {}): Promise<unknown> {
  return unlessStopped(options.signal, () => askInTurn(options)).catch((error) => {
    if (!options.signal?.aborted) console.error('[Modal] 对话框无法显示:', options.title, options.message, error);
    return cancelled(options);
  });
}

/** Completes with true when it was confirmed. */
export async function showCustomAlert(message: string, title = '提示', options: ModalOptions = {}): Promise<boolean> {
  return (await showCustomModal({ message, title, showCancel: false, ...options })) === true;
}

export async function showCustomConfirm(message: string, title = '确认', options: ModalOptions = {}): Promise<boolean> {
  return (await showCustomModal({ message, title, ...options })) === true;
}

/** Null when it was cancelled. */
export async function showCustomPrompt(message: string, defaultValue = '', placeholder = ''): Promise<string | null> {
  const answer = await showCustomModal({ title: '输入', message, input: true, defaultValue, placeholder });
  return typeof answer === 'string' ? answer : null;
}
