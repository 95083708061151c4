/**
 * Restores the last look before the page's first frame. Inlined as the first script of the head, so it
 * only copies values; the theme's logic is in the theme module.
 */
import {
  BOOT_BACKGROUND,
  BOOT_STYLE_ID,
  BOOT_THEME_KEY,
  CUSTOM_STYLE_ID,
  DARK_BOOT_TOKENS,
  type BootThemeSnapshot,
} from '../base/boot-theme.ts';

const root = document.documentElement;

function readSnapshot(): BootThemeSnapshot | null {
  try {
    return JSON.parse(localStorage.getItem(BOOT_THEME_KEY) || 'null') || null;
  } catch {
    return null;
  }
}

function setAttribute(name: string, value: string | null) {
  if (value) root.setAttribute(name, value);
  else root.removeAttribute(name);
}

function addStyle(id: string, css: string) {
  const style = document.createElement('style');
  style.id = id;
  style.textContent = css;
  document.head.append(style);
}

function showBackground(background: string) {
  root.style.backgroundColor = background;
  root.dataset.ostrelBoot = '1';
  if (document.getElementById(BOOT_STYLE_ID)) return;
  const started = '.rd[data-ostrel-boot]';
  // Surfaces that use a theme token would be transparent or beige until the style sheet has loaded.
  const surfaces = ['#mainContent', '#chatHeader', '#sidebar', '.app-shell', '.side-panel', '.glass-panel'];
  const rules = [
    'html, body',
    `${started}, ${started} body`,
    surfaces.map((surface) => `${started} ${surface}`).join(),
  ];
  addStyle(BOOT_STYLE_ID, rules.map((selector) => `${selector} { background: ${background} !important }`).join('\n'));
}

try {
  const snapshot = readSnapshot();
  if (snapshot) {
    setAttribute('data-theme-template', snapshot.template);
    setAttribute('data-theme', snapshot.dark);
    if (snapshot.colorScheme) root.style.colorScheme = snapshot.colorScheme;
    const dark = snapshot.dark === 'dark';
    showBackground(snapshot.bg || BOOT_BACKGROUND[dark ? 'dark' : 'light']);
    if (dark) for (const [token, value] of Object.entries(DARK_BOOT_TOKENS)) root.style.setProperty(token, value);
    if (snapshot.css) addStyle(CUSTOM_STYLE_ID, snapshot.css);
  } else {
    showBackground(BOOT_BACKGROUND[matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light']);
  }
} catch {
  // If the last look can't be restored, the page starts with the default one.
}
