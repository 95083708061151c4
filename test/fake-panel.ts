/** Stands in for the settings panel where a test has no page. */
import { startAutoSave } from '../client/settings/save.ts';

/** As much of a control as the settings touch. */
class Control extends EventTarget {
  value = '';
  checked = false;
  disabled = false;
  type = '';
  textContent = '';
  style = { opacity: '', setProperty() {} };
  dataset = {};
  hidden = false;
  classList = { toggle: (_: string, isHidden: boolean) => (this.hidden = isHidden) };
  /** A select, a switch or a radio button. */
  isChoice = false;
  replaceChildren() {}
  matches = (selector: string) =>
    selector === '[type="url"]' ? this.type === 'url' : this.isChoice && selector.startsWith('select');
}

const controls = new Map<string, Control>();
const panel = new EventTarget();

/** Radio buttons go by their name and value, `name=value`. */
export const control = (id: string) => controls.get(id) ?? controls.set(id, new Control()).get(id)!;

export function fakePanel(radios: Readonly<Record<string, readonly string[]>> = {}) {
  globalThis.addEventListener ??= () => {};
  startAutoSave(panel as HTMLElement);
  const radiosOf = (name: string) =>
    radios[name]!.map((value) => Object.assign(control(`${name}=${value}`), { value }));
  return { getElementById: control, getElementsByName: radiosOf, querySelectorAll: () => [] } as unknown as Document;
}

export function fire(id: string, ...types: string[]) {
  for (const type of types) {
    panel.dispatchEvent(Object.defineProperty(new Event(type), 'target', { value: control(id) }));
    control(id).dispatchEvent(new Event(type));
  }
}

export function type(id: string, text: string) {
  control(id).value = text;
  fire(id, 'input');
}

export const leave = (id: string) => fire(id, 'change', 'focusout');

/** Presses a switch or a radio button, or picks from a list. */
export function choose(id: string, choice: string | boolean) {
  Object.assign(control(id), {
    isChoice: true,
    ...(typeof choice === 'string' ? { value: choice } : { checked: choice }),
  });
  const [name] = id.split('=');
  for (const [other, button] of controls) if (other !== id && other.startsWith(`${name}=`)) button.checked = false;
  fire(id, 'input', 'change');
}
