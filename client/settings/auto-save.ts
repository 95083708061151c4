/**
 * The settings have no save button. A choice goes into the record at once, what is typed 300 ms
 * after the last key, when the panel closes, when the page goes away, and before anything else
 * changes the settings.
 *
 * Each control has a writer, which puts into the record what the control says. To fill a control
 * from the record is another matter, done with `show`, which leaves alone what is being edited.
 */
import { leaving } from '../platform/store/index.ts';
import { pendingEdits, saveSettings } from './save.ts';

const SAVE_DELAY_MS = 300;

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const writers = new WeakMap<Element, () => void>();
/** Edited, and not yet in the record. */
const waiting = new Set<Element>();
/** The field in which the person is writing, saved or not, and what the record made of it. */
let edited: Element | null = null;
let savedAs: string | boolean | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
let pressed = false;

/** Says what an edit of this control changes in the record. The writer doesn't save. */
export function savesItself(control: Control, write: () => void) {
  writers.set(control, write);
}

export const isEdited = (control: Element) => control === edited || waiting.has(control);

/** Fills a control from the record, unless the person is just changing it. */
export function show(control: Control | null, value: string | boolean) {
  if (!control || waiting.has(control)) return;
  if (control === edited) {
    // The record may hold it tidied, which must not disturb the typing. What another device has written since is shown.
    const isNews = savedAs !== undefined && savedAs !== value;
    savedAs = value;
    if (!isNews) return;
  }
  if (typeof value === 'boolean') (control as HTMLInputElement).checked = value;
  else if (control.value !== value) control.value = value;
}

/** Hears every control inside the panel that has a writer, also those that are drawn later. */
export function bindSettingsAutoSave(panel: HTMLElement) {
  panel.addEventListener('input', ({ target }) => heard(target as Element, true), { capture: true });
  panel.addEventListener('change', ({ target }) => isInThisWindow() && heard(target as Element, false), {
    capture: true,
  });
  panel.addEventListener('focusout', ({ target }) => isInThisWindow() && target === edited && left());
  // What a press began on must still be there when it ends.
  addEventListener('pointerdown', ({ button }) => (pressed = button === 0), { capture: true });
  for (const end of ['pointerup', 'pointercancel'])
    addEventListener(end, () => setTimeout(() => (pressed = false)), { capture: true });
  leaving.add(flushAutoSave);
}

pendingEdits.add(() => {
  clearTimeout(timer);
  commitEdits();
});

/** Whoever looks something up in another window comes back to the same field. */
const isInThisWindow = () => document.hasFocus();

/** Half an address is nobody's or somebody else's, who would get the key with the next request. */
const isInAddress = () => edited !== null && waiting.has(edited) && edited.matches('[type="url"]');

function heard(control: Element, isTyping: boolean) {
  if (!writers.has(control)) return;
  // Leaving a field tells of its change once more. It is saved by then, and another device may have written since.
  if (isTyping || control !== edited) waiting.add(control);
  edited = isTyping ? control : null;
  savedAs = undefined;
  // A choice is complete.
  if (!isTyping && control.matches('select, [type="checkbox"], [type="radio"]')) saveSettings();
  else scheduleAutoSave();
}

/** The field may show again what the record says. */
function left() {
  edited = null;
  scheduleAutoSave();
}

function scheduleAutoSave() {
  clearTimeout(timer);
  timer = setTimeout(() => (pressed || isInAddress() ? scheduleAutoSave() : saveSettings()), SAVE_DELAY_MS);
}

/** Writes an edit that is still waiting. */
export function flushAutoSave() {
  if (waiting.size > 0) saveSettings();
}

/** Puts what is being edited into the record, without saving it. */
function commitEdits() {
  for (const control of [...waiting]) {
    waiting.delete(control);
    try {
      writers.get(control)?.();
    } catch (error) {
      // One field that can't be written costs no other its edit.
      console.warn('[Settings] 自动保存失败', error);
    }
  }
}

/** The controls are about to show something else. */
export function endEditing() {
  commitEdits();
  edited = null;
}
