// Tells which data URLs may be put into HTML and CSS or sent to providers.

/** Whether a value is a safe picture that the user attached to a message. */
export function isSafeComposerImageDataUrl(value: unknown): value is string {
  return typeof value === 'string' && /^data:image\/(jpeg|png|webp);base64,[a-z\d+/]+={0,2}$/i.test(value);
}

/** Whether a value is a safe avatar of a persona or of the user. */
export function isAvatarDataUrl(value: unknown): value is string {
  return typeof value === 'string' && /^data:image\/(png|jpe?g|webp|gif);base64,[a-z\d+/]+={0,2}$/i.test(value);
}
