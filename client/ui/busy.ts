/** One piece of work of a button at a time. It isn't disabled, since it would lose the focus. */
export async function whileBusy(button: HTMLElement, work: () => Promise<unknown>) {
  if (button.ariaDisabled) return;
  button.ariaDisabled = 'true';
  try {
    await work();
  } finally {
    button.ariaDisabled = null;
  }
}
