import type { Rules } from './xml.ts';

/** A page, slide or sheet; or a whole document, which has no title. */
export interface Section {
  title?: string;
  text: string;
}

/** Rules for elements of which nothing is read. */
export const without = (names: string): Rules => Object.fromEntries(names.split(' ').map((name) => [name, () => {}]));

export const line = (text: string): string => `${text}\n`;

// In a text, a table's row becomes a line, whatever is in its cells.
export const cellInText = (text: string): string => `${text.trim().replaceAll(/\s*\n\s*/g, ' ')} | `;
export const rowInText = (text: string): string => line(text.replace(/ \| $/, ''));
