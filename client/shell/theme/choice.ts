import { port } from '../../base/port.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { Store } from '../../platform/store/index.ts';
import { knownTemplate } from './templates.ts';

const MODE_KEY = 'ostrel_theme';
const TEMPLATE_KEY = 'ostrel_theme_template';

const DARK_MODES = ['light', 'dark', 'system'] as const;
export type DarkMode = (typeof DARK_MODES)[number];

const asMode = (value: unknown): DarkMode => DARK_MODES.find((mode) => mode === value) ?? 'light';

/** The person has chosen another look, here or on another device. */
export const choiceChanged = port<[here: boolean]>('[Theme] 外观没有跟上选择');

export const darkMode = (): DarkMode => asMode(Store.getItem(MODE_KEY));

/** Takes a mode, or a plain yes or no. */
export function chooseDarkMode(choice: unknown) {
  Store.setItem(MODE_KEY, typeof choice === 'string' ? asMode(choice) : choice ? 'dark' : 'light');
  choiceChanged.call(true);
}

export const chosenTemplate = (): string => knownTemplate(Store.getItem(TEMPLATE_KEY));

/** Takes the id of a template; an unknown one means the default. */
export function chooseTemplate(id: string) {
  Store.setItem(TEMPLATE_KEY, knownTemplate(id));
  choiceChanged.call(true);
}

whenChangedElsewhere([MODE_KEY, TEMPLATE_KEY, 'ostrel_theme_custom'], () => choiceChanged.call(false));
