/** Shared by the theme and the inline script that restores it before the first paint. */

/** What this device showed last: the theme's computed colours, not its settings. */
export interface BootThemeSnapshot {
  template: string | null;
  dark: string | null;
  colorScheme: string | null;
  bg: string | null;
  css: string;
}

/** The snapshot's key in local storage. */
export const BOOT_THEME_KEY = 'ostrel_theme_boot';

export const BOOT_BACKGROUND = { light: '#f4eee1', dark: '#0b0e15' } as const;

/** The id of the style element with the start-up background. */
export const BOOT_STYLE_ID = 'ostrelBootBg';
export const CUSTOM_STYLE_ID = 'ostrelCustomTheme';

/**
 * Colours for the start in dark mode, set inline until the style sheet has loaded. Otherwise dark text would be on a
 * dark background.
 */
export const DARK_BOOT_TOKENS: Readonly<Record<string, string>> = {
  '--rd-text': '#f0e8d8',
  '--rd-text-2': '#b6ac98',
  '--rd-text-3': '#7f7767',
  '--rd-accent': '#d3b36a',
  '--rd-accent-2': '#8fa9c9',
  '--rd-accent-soft': 'rgba(211, 179, 106, .12)',
  '--rd-accent-border': 'rgba(211, 179, 106, .24)',
  '--rd-surface-2': '#171e2a',
  '--rd-border': 'rgba(255, 255, 255, .1)',
  '--rd-ok': '#7fae7a',
  '--rd-ok-soft': 'rgba(127, 174, 122, .14)',
  '--rd-warn': '#d0a24e',
  '--rd-warn-bg': 'rgba(208, 162, 78, .12)',
  '--rd-warn-border': 'rgba(208, 162, 78, .28)',
  '--rd-danger': '#d9796f',
  '--rd-danger-soft': 'rgba(217, 121, 111, .12)',
  '--rd-danger-border': 'rgba(217, 121, 111, .26)',
  '--rd-glow-1': 'rgba(211, 179, 106, .12)',
  '--rd-glow-2': 'rgba(120, 150, 190, .1)',
};
