import { showClientApiError } from '../ui/error-alert.ts';

/** Runs one try of a service at a time. Its button says so meanwhile, and every failure is told. */
export async function withSettingsTestButton(button: HTMLButtonElement, runningText: string, callback: () => Promise<void>) {
  if (button.disabled) return;
  const text = button.textContent;
  button.disabled = true;
  button.dataset.busy = '';
  button.textContent = runningText;
  try {
    await callback();
  } catch (error) {
    showClientApiError(error);
  } finally {
    button.disabled = false;
    delete button.dataset.busy;
    button.textContent = text;
  }
}
