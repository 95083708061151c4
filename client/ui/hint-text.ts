/** Sets a one-line hint and its tone, a text class such as `text-ok`; a missing element is skipped. */
export function setHintText(el: Element | null, text: string, cls = '') {
  if (!el) return;
  el.textContent = text;
  el.className = `text-[11px] ${cls || 'text-dim'}`;
}
