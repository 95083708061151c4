/** Makes texts and ids safe for HTML. */
const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
  '`': '&#96;',
};

/**
 * The text with its special characters escaped, for use between tags and in attribute values. Falsy values become an
 * empty string.
 */
export function escapeHtml(text: unknown): string {
  return text ? String(text).replace(/[&<>"'`]/g, (character) => ENTITIES[character]!) : '';
}

/** The id in a form that is safe in an element's id or a selector, where escaping isn't enough. */
export function safeAttrId(id: unknown): string {
  return String(id ?? '').replace(/[^\w-]/g, '');
}
