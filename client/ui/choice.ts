/** Marks the chosen one of several buttons, for screen readers too. */
export function markChosen(
  buttons: Iterable<HTMLElement>,
  isChosen: (button: HTMLElement) => boolean,
  className = 'is-active',
) {
  for (const button of buttons) {
    button.classList.toggle(className, isChosen(button));
    button.ariaPressed = String(isChosen(button));
  }
}
