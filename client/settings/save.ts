/**
 * Saves the settings without a save button: a choice at once, and typed text 300 ms after the last key. Pending edits
 * are also saved before any other change to the settings, when the panel closes, and when the page goes away. Half a URL
 * isn't saved by any of that, since the key would go to the wrong host.
 *
 * A control that saves itself has a writer, which puts its value into the record. `show` does the opposite, and leaves
 * alone what the user is editing.
 */
import { leaving } from '../platform/store/index.ts';
import { state } from '../state/app-state.ts';
import { persistSettings, saveApiSecrets } from '../state/settings/index.ts';
import { isComposedIn } from '../ui/composition.ts';
import { forgetTyping, type TextField } from '../ui/field-history.ts';
import { repairReferences } from './models/bindings.ts';

const SAVE_DELAY_MS = 300;

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const writers = new WeakMap<Element, () => void>();
/** Fields whose text means something else, or nothing, until it is complete. */
const whole = new WeakSet<Element>();
/** Controls whose edits aren't in the record yet. */
const pending = new Set<Element>();
/** The field in which the user is typing, and the value in the record after its last edit was written. */
let edited: Element | null = null;
let savedAs: string | boolean | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
/**
 * Whether a plug-in may have changed the record: the user has been in its settings, and its code writes without a
 * writer, perhaps a while later.
 */
let mayHaveChanged = false;
let isPressed = false;

/**
 * Registers the writer of a control. `write` puts the control's value into the record, but doesn't save it. With
 * `isWhole`, it isn't called before the user has finished typing.
 */
export function autoSave(control: Control, write: () => void, isWhole = control.type === 'url') {
  writers.set(control, write);
  if (isWhole) whole.add(control);
}

export const isEdited = (control: Element) => control === edited || pending.has(control);

/** Fills a control from the record, unless the user is editing it. */
export function show(control: Control | null, value: string | boolean) {
  if (!control || pending.has(control)) return;
  if (control === edited) {
    // The record may hold the text trimmed, which must not disturb the typing. A later change from another device is
    // shown, unless a word is being written, with which the field will be saved as it is.
    const isNews = savedAs !== undefined && savedAs !== value;
    savedAs = value;
    if (!isNews || isComposedIn(control)) return;
  }
  if (typeof value === 'boolean') (control as HTMLInputElement).checked = value;
  else if (control.value !== value) control.value = value;
}

/** Listens to all controls in the panel that have a writer, including those drawn later. */
export function startAutoSave(panel: HTMLElement) {
  panel.addEventListener('input', ({ target }) => onEdit(target as Element, true), { capture: true });
  // When the whole window loses the focus, the user will come back to the field.
  panel.addEventListener('change', ({ target }) => document.hasFocus() && onEdit(target as Element, false), {
    capture: true,
  });
  panel.addEventListener('focusout', ({ target }) => document.hasFocus() && target === edited && onLeave());
  // Saving redraws the panel. During a press, that would move the pressed element, so it waits.
  addEventListener('pointerdown', ({ button }) => (isPressed = button === 0), { capture: true });
  for (const end of ['pointerup', 'pointercancel'])
    addEventListener(end, () => setTimeout(() => (isPressed = false)), { capture: true });
  // From a hidden page, the user may come back to go on typing.
  leaving.add((isClosing) => (isClosing ? endEditing() : flushAutoSave()));
}

/** Saves the record soon, because a plug-in may have changed it. */
export function saveForPlugin() {
  mayHaveChanged = true;
  scheduleSave();
}

/** Saves after everything that the user does in the settings of a plug-in, since the plug-in may change the record. */
export function watchPluginSettings(panel: HTMLElement) {
  for (const act of ['input', 'change', 'click']) panel.addEventListener(act, saveForPlugin, { capture: true });
}

function onEdit(control: Element, isTyping: boolean) {
  if (!writers.has(control)) return;
  // Leaving a text field fires `change` for an edit that is saved already, and another device may have changed it since.
  if (isTyping || control !== edited) pending.add(control);
  edited = isTyping ? control : null;
  savedAs = undefined;
  const isChoice = !isTyping && control.matches('select, [type="checkbox"], [type="radio"]');
  if (isChoice) saveSettings();
  else scheduleSave();
}

function onLeave() {
  edited = null;
  scheduleSave();
}

function scheduleSave() {
  clearTimeout(timer);
  timer = setTimeout(() => (isPressed ? scheduleSave() : saveSettings()), SAVE_DELAY_MS);
}

/** Writes pending edits into the record, without saving it. */
function writeEdits() {
  clearTimeout(timer);
  for (const control of [...pending]) {
    if (control === edited && whole.has(control)) continue;
    pending.delete(control);
    try {
      writers.get(control)?.();
    } catch (error) {
      console.warn('[Settings] 自动保存失败', error);
    }
  }
}

/** Saves the record with all pending edits, and the API keys apart from it. */
export function saveSettings() {
  writeEdits();
  repairReferences();
  saveApiSecrets(state.settings).catch((error) =>
    console.warn('[BYOK] 密钥存储失败（设置仍已保存，密钥可能下次失效）', error),
  );
  persistSettings();
}

/**
 * Changes and saves the settings, for every change that isn't an edit of a control. Pending edits are written first.
 */
export function changeSettings<Result>(change: () => Result): Result {
  writeEdits();
  const result = change();
  saveSettings();
  return result;
}

/** Saves pending edits now. */
export function flushAutoSave() {
  if (pending.size > 0 || mayHaveChanged) saveSettings();
}

/** Saves all edits, because the user wants them used, or leaves them. */
export function endEditing() {
  edited = null;
  flushAutoSave();
}

/**
 * To be called before text fields show another record: saves what was typed for the one before, and has the fields forget
 * it.
 */
export function leaveRecord(...fields: readonly TextField[]) {
  // The browser may tell of a `change` in the field that has the focus.
  forgetTyping(...fields);
  // Forms call this while they are drawn, which each save has them do.
  if (!fields.some(isEdited)) return;
  // In a field elsewhere, the user goes on typing.
  if (fields.some((field) => field === edited)) edited = null;
  saveSettings();
}
