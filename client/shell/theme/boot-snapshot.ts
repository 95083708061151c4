import { BOOT_STYLE_ID, CUSTOM_STYLE_ID, DARK_BOOT_TOKENS, type BootThemeSnapshot } from '../../base/boot-theme.ts';
import { Store } from '../../platform/store/index.ts';

const root = document.documentElement;

const token = (name: string) => getComputedStyle(root).getPropertyValue(name).trim();

/** Whether the theme's style sheet has arrived. */
export const tokensDefined = () => token('--rd-bg') !== '';

/** Keeps the look as it is now for the first frame of the next start. */
export function saveBootSnapshot() {
  const snapshot: BootThemeSnapshot = {
    template: root.getAttribute('data-theme-template') || null,
    dark: root.getAttribute('data-theme') || null,
    colorScheme: root.style.colorScheme || null,
    bg: token('--rd-bg') || getComputedStyle(document.body).backgroundColor || null,
    css: document.getElementById(CUSTOM_STYLE_ID)?.textContent ?? '',
  };
  Store.bootThemeSnapshot.set(JSON.stringify(snapshot));
}

/** Takes away what the replay put on the page; other inline values of the root stay. */
export function removeBootLayer() {
  document.getElementById(BOOT_STYLE_ID)?.remove();
  root.style.removeProperty('background-color');
  delete root.dataset.ostrelBoot;
  for (const name of Object.keys(DARK_BOOT_TOKENS)) root.style.removeProperty(name);
}
