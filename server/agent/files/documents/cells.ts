/** What spreadsheets show in their cells. */

/** Joins the cells of a sheet to lines of a CSV file. Most files leave out the empty ones, or say how often they follow. */
export class Grid {
  #nextColumn = 0;
  #nextRow = 0;
  /** The last ones with a text. */
  #lastColumn = 0;
  #lastRow = -1;

  /** What a cell adds to its row. */
  cell(text: string, column = this.#nextColumn, times = 1): string {
    this.#nextColumn = column + times;
    if (!text) return '';
    const value = /[",\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
    const added = ','.repeat(column - this.#lastColumn) + value + `,${value}`.repeat(times - 1);
    this.#lastColumn = this.#nextColumn - 1;
    return added;
  }

  /** What a row adds to the sheet. Of any number of empty rows, one is left. */
  row(text: string, row = this.#nextRow, times = 1): string {
    this.#nextColumn = 0;
    this.#lastColumn = 0;
    this.#nextRow = row + times;
    if (!text) return '';
    const isApart = this.#lastRow >= 0 && row > this.#lastRow + 1;
    this.#lastRow = this.#nextRow - 1;
    return (isApart ? '\n' : '') + `${text}\n`.repeat(times);
  }
}

/** The numbers of column and row from a cell's name: 27 and 2 for `AB3`. */
export function placeOf(name: string): { column?: number; row?: number } {
  const [, letters = '', digits] = /^([A-Z]*)(\d*)$/.exec(name) ?? [];
  const column = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
  return { ...(column >= 0 && { column }), ...(digits && { row: Number(digits) - 1 }) };
}

/** Formats that every program knows by their numbers. Those from 27 on are Chinese. */
export const KNOWN_FORMATS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    '0%': [9, 10],
    'yyyy-mm-dd': [14, 15, 16, 17, 27, 28, 29, 30, 31, 36, 50, 51, 52, 53, 54, 57, 58],
    'h:mm': [18, 19, 20, 21, 32, 33, 34, 35, 45, 47, 55, 56],
    'yyyy-mm-dd h:mm': [22],
    '[h]:mm': [46],
  }).flatMap(([format, ids]) => ids.map((id): [string, string] => [String(id), format])),
);

/** A number as its cell shows it. Dates are numbers, too. */
export function numberAs(text: string, format: string, from1904: boolean): string {
  const number = Number(text);
  if (Number.isNaN(number)) return text;
  const code = format
    .toLowerCase()
    // Words, colours and countries have the same letters.
    .replaceAll(/"[^"]*"|\\.|[_*].|\[(?![hms]+\])[^\]]*\]/g, '')
    .replace(/;.*/s, '');
  const hasTime = /[hs]/.test(code);
  const hasDay = /[yd]|aaa/.test(code) || (!hasTime && code.includes('m'));
  // Numbers of people and postal codes: 00123.
  if (/^0{2,}$/.test(code)) return rounded(number).padStart(code.length, '0');
  if (!hasTime && !hasDay) return code.includes('%') ? `${rounded(number * 100)}%` : rounded(number);

  const seconds = Math.round(number * 86_400);
  const moment = new Date((seconds - (from1904 ? 24_107 : 25_569) * 86_400) * 1000);
  if (Number.isNaN(moment.getTime())) return text;
  const [day, clock] = moment
    .toISOString()
    .replace(/(:00)?\.\d+Z$/, '')
    .split('T') as [string, string];
  const time = code.includes('[') ? clock.replace(/^\d+/, String(Math.floor(seconds / 3600))) : clock;
  return [hasDay && day, hasTime && time].filter(Boolean).join(' ');
}

/** Without what calculating has added: 0.1 + 0.2 is 0.3 in a cell. */
const rounded = (number: number) => String(Number(number.toPrecision(15)));
