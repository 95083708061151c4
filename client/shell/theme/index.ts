import { options, reading } from '../../base/arguments.ts';
import {
  chooseDarkMode,
  chooseTemplate,
  chosenTemplate,
  darkMode,
  registerTemplate,
  restoreTemplate,
  TEMPLATES,
  templates,
  unregisterTemplate,
  useTemplate,
} from './choice.ts';
import { contrast, customTheme, DEFAULT_CUSTOM, deriveCustomVars, setCustomTheme } from './custom.ts';
import { applyStored, isDark, shownTemplate, systemPrefersDark, wantsDark } from './look.ts';
import { renderPicker } from './picker.ts';

/** Stores and shows a mode, or a plain yes or no; returns whether that means dark. */
function setDarkMode(choice: unknown): boolean {
  chooseDarkMode(choice);
  return wantsDark();
}

/** Stores and shows a template; returns the one that it became. */
function setTemplate(id: string): string {
  chooseTemplate(id);
  return chosenTemplate();
}

/** The theme as other modules and plug-ins reach it. */
export const OstrelTheme = {
  TEMPLATES,
  templates,
  allTemplates: templates,
  registerTemplate,
  unregisterTemplate,
  useTemplate,
  restoreTemplate,
  current: shownTemplate,
  set: setTemplate,
  isDark,
  setDark: setDarkMode,
  darkMode,
  setDarkMode,
  systemPrefersDark,
  applyStored,
  renderPicker,
  markPicker: renderPicker,
  custom: customTheme,
  setCustom: setCustomTheme,
  deriveCustom: reading(deriveCustomVars, (given) => ({ ...DEFAULT_CUSTOM, ...options(given) })),
  contrast,
  DEFAULT_CUSTOM,
};
