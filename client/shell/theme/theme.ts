import { CUSTOM_STYLE_ID } from '../../base/boot-theme.ts';
import { port } from '../../base/port.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { Store } from '../../platform/store/index.ts';
import { removeBootLayer, saveBootSnapshot, tokensDefined } from './boot-snapshot.ts';
import { applyDarkMode, darkMode, isDark, setDarkMode, systemPrefersDark } from './dark-mode.ts';
import { radialTransition } from './radial-transition.ts';
import { DEFAULT_TEMPLATE, knownTemplate, TEMPLATES, templates } from './templates.ts';

const KEY = 'ostrel_theme_template';
const TOKENS_POLL_MS = 100;
const root = document.documentElement;

/** Another template is shown; whatever marks the current one follows. */
export const templateChanged = port<[]>('[Theme] 主题选择没有跟上');

const shownTemplate = () => root.getAttribute('data-theme-template') || '';

function currentTemplate(): string {
  return knownTemplate(shownTemplate() || Store.getItem(KEY));
}

/** A switch may show its change later than the next choice is made; then the last choice counts. */
let template = DEFAULT_TEMPLATE;

function showTemplate() {
  if (template === DEFAULT_TEMPLATE) root.removeAttribute('data-theme-template');
  else root.setAttribute('data-theme-template', template);
  // Only a snapshot of an older version can have brought one.
  document.getElementById(CUSTOM_STYLE_ID)?.remove();
  templateChanged.call();
  saveBootSnapshot();
}

/** Chooses a template; an unknown one gives the default. Returns the id that is shown. */
function setTemplate(id: string): string {
  template = knownTemplate(id);
  if (template === (shownTemplate() || DEFAULT_TEMPLATE)) showTemplate();
  else radialTransition(showTemplate);
  Store.setItem(KEY, template);
  return template;
}

let waitingForTokens = false;

/** Shows the stored choices, at start and when another device has changed them. */
export function applyStored() {
  if (tokensDefined()) removeBootLayer();
  else waitForTokens();
  applyDarkMode(darkMode());
  template = knownTemplate(Store.getItem(KEY));
  showTemplate();
}

/** Without its style sheet the page keeps the start-up look, however long that takes. */
function waitForTokens() {
  if (waitingForTokens) return;
  waitingForTokens = true;
  const timer = setInterval(() => {
    if (!tokensDefined()) return;
    clearInterval(timer);
    waitingForTokens = false;
    applyStored();
  }, TOKENS_POLL_MS);
}

whenChangedElsewhere([KEY, 'ostrel_theme', 'ostrel_theme_custom'], applyStored);

/** The theme as other modules and plug-ins reach it. */
export const OstrelTheme = {
  TEMPLATES,
  templates,
  allTemplates: templates,
  current: currentTemplate,
  set: setTemplate,
  isDark,
  setDark: setDarkMode,
  darkMode,
  setDarkMode,
  systemPrefersDark,
  applyStored,
};
