import { draw, html } from './template.ts';

interface Choice {
  value: string;
  label: string;
}

/** The last `value` that each select was given. */
const shown = new WeakMap<HTMLSelectElement, string>();

/**
 * Fills a select with options. Unchanged options stay the same elements, so an open list neither closes
 * nor jumps. What the user has chosen since the last call stays chosen, unless it is no longer offered
 * or `value` has changed.
 */
export function fillSelect(select: HTMLSelectElement, choices: readonly Choice[], value: string) {
  const chosen = select.value;
  // The page's markup may hold a first option.
  if (!shown.has(select)) select.replaceChildren();
  draw(
    select,
    choices.map((choice) => html`<option value=${choice.value}>${choice.label}</option>`),
  );
  const isKept = shown.get(select) === value && choices.some((choice) => choice.value === chosen);
  const next = isKept ? chosen : value;
  if (select.value !== next) select.value = next;
  shown.set(select, value);
}
