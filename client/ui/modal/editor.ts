/** The dialog's field for several lines, with a number beside each. */
import { build } from '../build.ts';
import { elements } from '../elements.ts';
import type { ModalOptions } from './options.ts';

const LEAST_ROWS = 3;
const USUAL_ROWS = 12;

const field = elements.customModalInput as HTMLTextAreaElement;
const gutter = elements.customModalGutter!;

field.addEventListener('input', refreshCodeEditor);
// The numbers have no scroll bar of their own.
field.addEventListener('scroll', () => (gutter.style.transform = `translateY(${-field.scrollTop}px)`));

/**
 * Sets up the field and its preset buttons for one dialog, replacing those of the one before.
 * Returns whether there are any presets.
 */
export function fillEditor({ defaultValue = '', placeholder = '', rows = 8, presets }: ModalOptions) {
  // A `rows` of 0 or one that isn't a number gives 12 rows, while 1 or 2 is raised to 3.
  field.rows = Math.max(LEAST_ROWS, Number(rows) || USUAL_ROWS);
  field.placeholder = placeholder;
  setText(defaultValue);
  const buttons = (Array.isArray(presets) ? presets : []).map(({ label, hint = '', value }) => {
    const button = build('button', 'btn btn-quiet btn-sm', label);
    Object.assign(button, { type: 'button', title: hint });
    button.addEventListener('click', () => {
      setText(value);
      field.focus();
    });
    return button;
  });
  elements.customModalPresets!.replaceChildren(...buttons);
  return buttons.length > 0;
}

function setText(text: string) {
  field.value = text;
  field.scrollTop = 0;
  // Setting the value from a script fires no input event, so the numbers have to be refreshed
  // here.
  refreshCodeEditor();
}

/** Typing within a line leaves the numbers alone. */
function refreshCodeEditor() {
  // An empty field still splits into one part, so it shows the number 1.
  const lines = field.value.split('\n').length;
  if (gutter.childElementCount === lines) return;
  gutter.replaceChildren(...Array.from({ length: lines }, (_, index) => build('div', '', String(index + 1))));
}
