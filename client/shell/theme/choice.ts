import { port } from '../../base/port.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { Store } from '../../platform/store/index.ts';
import { DEFAULT_TEMPLATE, knownTemplate, templates, templatesChanged, unregisterTemplate } from './templates.ts';

const MODE_KEY = 'ostrel_theme';
const TEMPLATE_KEY = 'ostrel_theme_template';

const DARK_MODES = ['light', 'dark', 'system'] as const;
type DarkMode = (typeof DARK_MODES)[number];

const asMode = (value: unknown): DarkMode => DARK_MODES.find((mode) => mode === value) ?? 'light';

/** Another look was chosen, here or on another device. */
export const choiceChanged = port<[here: boolean]>('[Theme] 外观没有跟上选择');

export const darkMode = (): DarkMode => asMode(Store.getItem(MODE_KEY));

/** Takes a mode, or a plain yes or no. */
export function chooseDarkMode(choice: unknown) {
  Store.setItem(MODE_KEY, typeof choice === 'string' ? asMode(choice) : choice ? 'dark' : 'light');
  choiceChanged.call(true);
}

/** A template that a plug-in shows for a while. Never stored: after a reload it would count as the user's choice. */
let temporary = '';

export const chosenTemplate = (): string => knownTemplate(temporary || Store.getItem(TEMPLATE_KEY));

/** Takes the id of a template; an unknown one means the default. */
export function chooseTemplate(id: string) {
  temporary = '';
  Store.setItem(TEMPLATE_KEY, knownTemplate(id));
  choiceChanged.call(true);
}

export function useTemplate(id: string): string {
  temporary = knownTemplate(id);
  choiceChanged.call(true);
  return temporary;
}

/** Back to the user's own choice. */
export function restoreTemplate(): string {
  temporary = '';
  choiceChanged.call(true);
  return chosenTemplate();
}

/** A plug-in removes its template. If the user had chosen it, the default becomes the choice. */
export function removeTemplate(id: string): boolean {
  const isKnown = templates().some((template) => template.mod && template.id === id);
  if (isKnown && temporary === id) temporary = '';
  if (isKnown && Store.getItem(TEMPLATE_KEY) === id) Store.setItem(TEMPLATE_KEY, DEFAULT_TEMPLATE);
  return unregisterTemplate(id);
}

// A template that was chosen earlier may arrive only now.
templatesChanged.add(() => choiceChanged.call(false));
whenChangedElsewhere([MODE_KEY, TEMPLATE_KEY, 'ostrel_theme_custom'], () => choiceChanged.call(false));
