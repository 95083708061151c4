/** Whether a key belongs to an input method that is just composing characters. Older web views tell so by a code alone. */
export function isComposingKey({ isComposing, keyCode }: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>): boolean {
  return isComposing || keyCode === 229;
}
