import { inOneLine } from '../../../../common/text.ts';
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
export const cellInText = (text: string): string => `${inOneLine(text)} | `;
export const rowInText = (text: string): string => line(text.replace(/ \| $/, ''));
