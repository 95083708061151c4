/** Colours as "#" and six hexadecimal digits. A text that isn't one comes back unchanged, or counts as black. */
type Rgb = [number, number, number];

export function hexToRgb(colour: unknown): Rgb | null {
  const digits = /^#?([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(String(colour ?? '').trim());
  return digits && (digits.slice(1).map((pair) => Number.parseInt(pair, 16)) as Rgb);
}

const rgbToHex = (channels: Rgb) =>
  `#${channels.map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')}`;

/** 0 gives `from`, 1 gives `to`. */
export function mix(from: string, to: string, weight: number): string {
  const [a, b] = [hexToRgb(from), hexToRgb(to)];
  return a && b ? rgbToHex(a.map((channel, index) => channel + (b[index]! - channel) * weight) as Rgb) : from;
}

export const lighten = (colour: string, weight: number) => mix(colour, '#ffffff', weight);
export const darken = (colour: string, weight: number) => mix(colour, '#000000', weight);

export function translucent(colour: string, opacity: number): string {
  const channels = hexToRgb(colour);
  return channels ? `rgba(${channels.join(', ')}, ${opacity})` : colour;
}

/** How bright a colour is to the eye, from 0 to 1. */
export function luminance(colour: string): number {
  const [red, green, blue] = (hexToRgb(colour) ?? [0, 0, 0]).map((channel) => {
    const share = channel / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  }) as Rgb;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** From 1 for the same brightness to 21 for black on white. */
export function contrast(one: string, other: string): number {
  const [dark, light] = [luminance(one), luminance(other)].toSorted((a, b) => a - b) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}
