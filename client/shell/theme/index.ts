import { chooseDarkMode, chooseTemplate, chosenTemplate, darkMode } from './choice.ts';
import { applyStored, isDark, shownTemplate, systemPrefersDark, wantsDark } from './look.ts';
import { TEMPLATES, templates } from './templates.ts';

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
  current: shownTemplate,
  set: setTemplate,
  isDark,
  setDark: setDarkMode,
  darkMode,
  setDarkMode,
  systemPrefersDark,
  applyStored,
};
