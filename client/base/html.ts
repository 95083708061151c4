/** Texts and ids on their way into markup. */
const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
  '`': '&#96;',
};

/** Anything as a text for markup, attribute values included. What is absent or false is empty. */
export function escapeHtml(text: unknown): string {
  return text ? String(text).replace(/[&<>"'`]/g, (character) => ENTITIES[character]!) : '';
}

/** An id for an element's id or a selector, where escaping isn't enough. */
export function safeAttrId(id: unknown): string {
  return String(id ?? '').replace(/[^\w-]/g, '');
}
