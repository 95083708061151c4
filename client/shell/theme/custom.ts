/** The user's own three colours, and the theme that is derived from them. */
import { isRecord, parseJson } from '../../base/json.ts';
import { Store } from '../../platform/store/index.ts';

const CUSTOM_KEY = 'ostrel_theme_custom';

interface CustomThemeColors {
  /** The colour of buttons and whatever is active. */
  primary: string;
  /** The colour of the page's ground. A dark one makes a dark theme. */
  canvas: string;
  /** The colour of the text. */
  ink: string;
}

export const DEFAULT_CUSTOM: Readonly<CustomThemeColors> = { primary: '#007aff', canvas: '#eef1f5', ink: '#253040' };

export function customTheme(): CustomThemeColors {
  const stored: unknown = parseJson(Store.getItem(CUSTOM_KEY) ?? '');
  const colours = { ...DEFAULT_CUSTOM };
  if (!isRecord(stored)) return colours;
  for (const name of Object.keys(colours) as (keyof CustomThemeColors)[]) {
    if (hexToRgb(stored[name])) colours[name] = String(stored[name]);
  }
  return colours;
}

/** Changes the user's colours. The chosen template stays. */
export function setCustomTheme(change: Partial<CustomThemeColors>): CustomThemeColors {
  const colours = { ...customTheme(), ...change };
  Store.setItem(CUSTOM_KEY, JSON.stringify(colours));
  return colours;
}

/** The variables of the theme's style sheet, made of the three colours. On a dark ground most steps go the other way. */
export function deriveCustomVars({ primary, canvas, ink }: CustomThemeColors): Record<string, string> {
  const isDark = luminance(canvas) < 0.45;
  const raised = (dark: number, light: number) => lighten(canvas, isDark ? dark : light);
  const edge = (dark: number, light: number) => (isDark ? lighten(canvas, dark) : darken(canvas, light));
  const accent = mix(primary, canvas, 0.22);
  const rail = isDark ? lighten(canvas, 0.07) : ink;
  const shadow = isDark ? 'rgba(0, 0, 0, .5)' : translucent(ink, 0.12);
  const userBubble = isDark ? [lighten(primary, 0.08), darken(primary, 0.15)] : [lighten(ink, 0.1), darken(ink, 0.12)];
  const onAccent = isDark ? '#191307' : '#fff9ec';
  return {
    '--rd-bg': canvas,
    '--rd-body-bg': canvas,
    '--rd-frame-bg': canvas,
    '--rd-frame-border': edge(0.16, 0.14),
    '--rd-topbar-bg': translucent(canvas, isDark ? 0.85 : 0.9),
    '--rd-surface': raised(0.08, 0.62),
    '--rd-surface-2': raised(0.05, 0.4),
    '--rd-surface-3': raised(0.12, 0.2),
    '--rd-panel': raised(0.05, 0.4),
    '--rd-list-bg': raised(0.03, 0.2),
    '--rd-input': raised(0.1, 0.75),
    '--rd-text': ink,
    '--rd-text-2': mix(ink, canvas, 0.34),
    '--rd-text-3': mix(ink, canvas, 0.52),
    '--rd-accent': accent,
    '--rd-accent-strong': darken(primary, isDark ? 0.1 : 0.2),
    '--rd-accent-soft': translucent(primary, 0.12),
    '--rd-accent-border': translucent(primary, 0.28),
    '--rd-accent-contrast': onAccent,
    '--rd-accent-2': primary,
    '--rd-accent-2-soft': translucent(primary, 0.12),
    '--rd-border': edge(0.16, 0.14),
    '--rd-border-strong': edge(0.4, 0.45),
    '--rd-hover': translucent(primary, 0.07),
    '--rd-active': translucent(primary, 0.14),
    '--rd-active-border': translucent(primary, 0.36),
    '--rd-user-bubble': `linear-gradient(135deg, ${userBubble.join(', ')})`,
    '--rd-user-text': onAccent,
    '--rd-user-border': 'transparent',
    '--rd-ai-bubble': raised(0.08, 0.62),
    '--rd-ai-border': edge(0.16, 0.14),
    '--rd-rail-bg': rail,
    '--rd-rail-bg-2': isDark ? canvas : darken(ink, 0.12),
    '--rd-rail-text': mix(isDark ? ink : canvas, rail, 0.3),
    '--rd-rail-active': translucent(isDark ? ink : canvas, 0.12),
    '--rd-rail-active-text': isDark ? ink : canvas,
    '--rd-shadow-1': `0 1px 3px ${shadow}`,
    '--rd-shadow-2': `0 18px 48px ${shadow}`,
    '--rd-btn-shadow': `0 1px 2px ${shadow}`,
    '--rd-glow-1': translucent(primary, 0.1),
    '--rd-glow-2': translucent(primary, 0.06),
    '--rd-overlay': isDark ? 'rgba(0, 0, 0, .62)' : translucent(ink, 0.4),
    '--rd-toast-bg': isDark ? lighten(canvas, 0.15) : darken(ink, 0.1),
    '--rd-toast-fg': isDark ? ink : canvas,
    '--rd-selection': translucent(primary, 0.24),
    '--rd-scroll': translucent(ink, 0.28),
    '--rd-avatar-ai-bg': raised(0.12, 0.5),
    '--rd-avatar-ai-fg': accent,
    '--rd-avatar-ai-border': translucent(primary, 0.3),
    '--rd-avatar-user-bg': translucent(primary, 0.16),
    '--rd-avatar-user-fg': ink,
    '--rd-avatar-user-border': translucent(primary, 0.3),
  };
}

// Colours are "#" and six hexadecimal digits. A text that isn't one comes back unchanged, or counts as black.

type Rgb = [number, number, number];

function hexToRgb(colour: unknown): Rgb | null {
  const digits = /^#?([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(String(colour ?? '').trim());
  return digits && (digits.slice(1).map((pair) => Number.parseInt(pair, 16)) as Rgb);
}

const rgbToHex = (channels: Rgb) =>
  `#${channels.map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')}`;

/** Mixes two colours. A weight of 0 gives `from`, 1 gives `to`. */
export function mix(from: string, to: string, weight: number): string {
  const [a, b] = [hexToRgb(from), hexToRgb(to)];
  return a && b ? rgbToHex(a.map((channel, index) => channel + (b[index]! - channel) * weight) as Rgb) : from;
}

const lighten = (colour: string, weight: number) => mix(colour, '#ffffff', weight);
const darken = (colour: string, weight: number) => mix(colour, '#000000', weight);

function translucent(colour: string, opacity: number): string {
  const channels = hexToRgb(colour);
  return channels ? `rgba(${channels.join(', ')}, ${opacity})` : colour;
}

/** How bright a colour is to the eye, from 0 to 1. */
function luminance(colour: string): number {
  const [red, green, blue] = (hexToRgb(colour) ?? [0, 0, 0]).map((channel) => {
    const share = channel / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  }) as Rgb;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** The contrast of two colours, from 1 for the same brightness to 21 for black on white. */
export function contrast(one: string, other: string): number {
  const [dark, light] = [luminance(one), luminance(other)].toSorted((a, b) => a - b) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}
