import { CUSTOM_STYLE_ID } from '../../base/boot-theme.ts';
import { IS_MOBILE_DEVICE } from '../../platform/runtime.ts';
import { removeBootLayer, saveBootSnapshot, tokensDefined } from './boot-snapshot.ts';
import { choiceChanged, chosenTemplate, darkMode } from './choice.ts';
import { radialTransition } from './radial-transition.ts';
import { DEFAULT_TEMPLATE, knownTemplate } from './templates.ts';

const TOKENS_POLL_MS = 100;

const root = document.documentElement;
const systemDark = matchMedia('(prefers-color-scheme: dark)');

export const systemPrefersDark = () => systemDark.matches;
export const isDark = () => root.dataset.theme === 'dark';
/** Whether the person's choice means dark at this moment. */
export const wantsDark = () => darkMode() === 'dark' || (darkMode() === 'system' && systemPrefersDark());

/** Before the store has been read, the template that the first frame showed. */
export const shownTemplate = () => knownTemplate(root.getAttribute('data-theme-template') || chosenTemplate());

/** Shows the person's choice, and takes away the start-up look once the style sheet is there. */
export function applyStored() {
  if (tokensDefined()) removeBootLayer();
  else waitForTokens();
  showDarkness();
  changeTemplate();
}

let waiting = false;

/** Without its style sheet the page keeps the start-up look, however long that takes. */
function waitForTokens() {
  if (waiting) return;
  waiting = true;
  const timer = setInterval(() => {
    if (!tokensDefined()) return;
    clearInterval(timer);
    waiting = false;
    applyStored();
  }, TOKENS_POLL_MS);
}

function showDarkness() {
  if (wantsDark() === isDark()) changeDarkness();
  else radialTransition(changeDarkness);
}

// A switch shows its change later than it begins. Both changes therefore read the choice when
// they are made, so that the last of several quick ones counts.

function changeDarkness() {
  const dark = wantsDark();
  if (dark) root.dataset.theme = 'dark';
  else delete root.dataset.theme;
  // Always written: a dark system would otherwise darken option lists and scroll bars of a light page.
  root.style.colorScheme = dark ? 'dark' : 'light';
  syncThemeColorMeta();
  saveBootSnapshot();
  forceRepaint();
}

function changeTemplate() {
  const template = chosenTemplate();
  if (template === DEFAULT_TEMPLATE) root.removeAttribute('data-theme-template');
  else root.setAttribute('data-theme-template', template);
  // Only a snapshot of an older version can have brought one.
  document.getElementById(CUSTOM_STYLE_ID)?.remove();
  saveBootSnapshot();
}

function syncThemeColorMeta() {
  const canvas = getComputedStyle(root).getPropertyValue('--dived-canvas').trim();
  const meta = document.querySelector<HTMLMetaElement>('meta[name="theme-color"]');
  if (meta && canvas) meta.content = canvas;
}

/**
 * Some phones' web views leave parts of the screen in the old colours after a change of the root's
 * attributes. Elsewhere it would only play every entrance again.
 */
function forceRepaint() {
  if (!IS_MOBILE_DEVICE) return;
  document.body.style.display = 'none';
  void document.body.offsetHeight;
  document.body.style.display = '';
}

choiceChanged.add((here) => {
  showDarkness();
  const shown = root.getAttribute('data-theme-template') || DEFAULT_TEMPLATE;
  if (here && chosenTemplate() !== shown) radialTransition(changeTemplate);
  else changeTemplate();
});
systemDark.addEventListener('change', () => darkMode() === 'system' && showDarkness());
