import { showClientApiError } from '../ui/error-alert.ts';

/** By busy button: what makes it ready again. */
const busy = new WeakMap<Element, () => void>();

/**
 * Runs one request of a button at a time. Meanwhile the button shows `runningText`, and failures are shown.
 * The button isn't disabled, because it would lose the focus.
 */
export async function withSettingsTestButton(
  button: HTMLButtonElement,
  runningText: string,
  callback: () => Promise<void>,
) {
  if (busy.has(button)) return;
  const text = button.textContent;
  const end = () => {
    if (busy.get(button) !== end) return;
    busy.delete(button);
    button.ariaDisabled = null;
    delete button.dataset.busy;
    button.textContent = text;
  };
  busy.set(button, end);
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

/** Makes the button ready for another provider, although the request for the last one still runs. */
export const freeTestButton = (button: Element) => busy.get(button)?.();
