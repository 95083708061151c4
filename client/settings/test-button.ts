import { showClientApiError } from '../ui/error-alert.ts';

/** By button at work: makes it ready again. */
const atWork = new WeakMap<Element, () => void>();

/**
 * Runs one try of a service at a time. Its button says so meanwhile, and every failure is told.
 * The button keeps the focus, which a disabled one would lose.
 */
export async function withSettingsTestButton(
  button: HTMLButtonElement,
  runningText: string,
  callback: () => Promise<void>,
) {
  if (atWork.has(button)) return;
  const text = button.textContent;
  const end = () => {
    if (atWork.get(button) !== end) return;
    atWork.delete(button);
    button.ariaDisabled = null;
    delete button.dataset.busy;
    button.textContent = text;
  };
  atWork.set(button, end);
  button.ariaDisabled = 'true';
  button.dataset.busy = '';
  button.textContent = runningText;
  try {
    await callback();
  } catch (error) {
    showClientApiError(error);
  } finally {
    end();
  }
}

/** The button is about to stand for another service, which may be tried at once. */
export const freeTestButton = (button: Element) => atWork.get(button)?.();
