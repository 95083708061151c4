/**
 * Prevents a button from doing its work twice at a time. A busy button isn't disabled, because it would lose the focus.
 */
import { showClientApiError } from './error-alert.ts';

/** Does the button's work, unless the last work is still under way. */
export async function whileBusy(button: HTMLElement, work: () => Promise<unknown>) {
  if (button.ariaDisabled) return;
  button.ariaDisabled = 'true';
  try {
    await work();
  } finally {
    button.ariaDisabled = null;
  }
}

/** The busy buttons, each with the function that makes it ready again. */
const busy = new WeakMap<Element, () => void>();

/** Sends a request by a button, which shows `runningText` meanwhile. The user is told of a failure. */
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
