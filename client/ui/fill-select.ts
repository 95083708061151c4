import { redraw } from './redraw.ts';

interface Choice {
  value: string;
  label: string;
}

/** By select: what it was last asked to show. */
const shown = new WeakMap<HTMLSelectElement, string>();

/**
 * Offers these choices. May be called at any time: what is the same stays untouched, so an open
 * list neither closes nor jumps, and what somebody has chosen since stays chosen, as long as it is
 * offered and `value` says nothing new.
 */
export function fillSelect(select: HTMLSelectElement, choices: readonly Choice[], value: string) {
  const chosen = select.value;
  redraw(select, ...choices.map((choice) => new Option(choice.label, choice.value)));
  const isKept = shown.get(select) === value && choices.some((choice) => choice.value === chosen);
  const next = isKept ? chosen : value;
  if (select.value !== next) select.value = next;
  shown.set(select, value);
}
