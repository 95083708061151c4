export type TextField = HTMLInputElement | HTMLTextAreaElement;

/** Safari has one history for all fields of the page, and drops it when a frame leaves the page. */
const SHARES_HISTORY = navigator.vendor.startsWith('Apple');

/**
 * Has text fields forget what was written in them, since they are about to show another record. Otherwise Ctrl+Z would
 * bring back the words of the one before, whatever text a script has put there since. The browser may tell of a `change`
 * meanwhile, so the fields must still hold the old text.
 */
export function forgetTyping(...fields: readonly TextField[]) {
  if (SHARES_HISTORY) {
    const frame = document.createElement('iframe');
    document.body.append(frame);
    return frame.remove();
  }
  const focused = fields.find((field) => field === document.activeElement);
  // A field that leaves the page forgets. It keeps its listeners, and its place.
  for (const field of fields) field.parentNode?.insertBefore(field, field.nextSibling);
  focused?.focus({ preventScroll: true });
}
