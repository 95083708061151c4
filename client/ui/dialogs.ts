/** Notices and questions to the user. There is one dialog: each request waits for those before it. */
import { unlessStopped } from '../base/unless-stopped.ts';
import { cancelled, openCustomModal, type ModalOptions } from './modal/modal.ts';
import { oneAtATime } from './modal/one-at-a-time.ts';

export { showToast } from './toast.ts';

const showQueuedModal = oneAtATime(openCustomModal);

/** Never rejects: a dialog that can't be shown counts as cancelled. */
export function showCustomModal(options: ModalOptions = {}): Promise<unknown> {
  return unlessStopped(options.signal, () => showQueuedModal(options)).catch((error) => {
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
