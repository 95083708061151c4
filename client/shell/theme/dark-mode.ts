import { port } from '../../base/port.ts';
import { Store } from '../../platform/store/index.ts';
import { saveBootSnapshot } from './boot-snapshot.ts';
import { radialTransition } from './radial-transition.ts';

const DARK_MODES = ['light', 'dark', 'system'] as const;
export type DarkMode = (typeof DARK_MODES)[number];

/** The chosen mode may be another one now; switches follow. */
export const darkModeChanged = port<[]>('[Theme] 明暗开关没有跟上');

const KEY = 'ostrel_theme';
const root = document.documentElement;
const systemDark = matchMedia('(prefers-color-scheme: dark)');
systemDark.addEventListener('change', () => darkMode() === 'system' && applyDarkMode('system'));

const asMode = (value: unknown): DarkMode => DARK_MODES.find((mode) => mode === value) ?? 'light';

export const isDark = () => root.dataset.theme === 'dark';
export const systemPrefersDark = () => systemDark.matches;

/** The person's choice. */
export const darkMode = () => asMode(Store.getItem(KEY));

/** Stores a mode, or a plain yes or no, and shows it; returns whether that means dark. */
export function setDarkMode(choice: unknown): boolean {
  const mode = typeof choice === 'string' ? asMode(choice) : choice ? 'dark' : 'light';
  Store.setItem(KEY, mode);
  return applyDarkMode(mode);
}

/** A switch may show its change later than the next choice is made; then the last choice counts. */
let dark = isDark();

/** Shows a mode without storing it; returns whether that means dark. */
export function applyDarkMode(mode: DarkMode): boolean {
  dark = mode === 'dark' || (mode === 'system' && systemPrefersDark());
  if (dark === isDark()) showDarkness();
  else radialTransition(showDarkness);
  darkModeChanged.call();
  return dark;
}

function showDarkness() {
  if (dark) root.dataset.theme = 'dark';
  else delete root.dataset.theme;
  // Always written: a dark system would otherwise darken option lists and scroll bars of a light page.
  root.style.colorScheme = dark ? 'dark' : 'light';
  syncThemeColorMeta();
  saveBootSnapshot();
  forceRepaint();
}

function syncThemeColorMeta() {
  const canvas = getComputedStyle(root).getPropertyValue('--dived-canvas').trim();
  const meta = document.querySelector<HTMLMetaElement>('meta[name="theme-color"]');
  if (meta && canvas) meta.content = canvas;
}

/** Some web views leave parts of the screen in the old colours after a change of the root's attributes. */
function forceRepaint() {
  document.body.style.display = 'none';
  void document.body.offsetHeight;
  document.body.style.display = '';
}
