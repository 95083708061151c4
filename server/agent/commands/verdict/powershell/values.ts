import { HERE, SOME_NUMBER } from '../call.ts';

/**
 * What is known of a value before the command runs. Only `files` and known texts may name files; all else may be printed,
 * compared and calculated with.
 */
export interface Value {
  /**
   * `files` are what the command itself has found, in places that are judged where it looks. `data` come from CSV or JSON:
   * texts, numbers, and objects of these alone. `objects` come from the system, and their properties are texts, numbers
   * and the like. A `table` or a `list` belongs to the command alone, but may hold anything. A `stream` is a file that has
   * been opened, and a `picture` one in the command's memory.
   */
  is: 'text' | 'number' | 'files' | 'data' | 'objects' | 'table' | 'list' | 'stream' | 'picture' | 'anything';
  /** All texts that it may be. They begin with `~` or `HERE` for the home folder and the current one. */
  texts?: readonly string[];
  /** Whether it is a list of all these texts rather than one of them. */
  isList?: true;
  /** Whether it is a new list or table, which nothing else in the command has. */
  isNew?: true;
  /** Whether these are the paths of the files, as texts. */
  isText?: true;
  /** Whether it is the path of a folder on this computer. */
  isLocal?: true;
  /** Whether it is the present time. */
  isNow?: true;
}

export const ANYTHING: Value = { is: 'anything' };
export const TEXT: Value = { is: 'text' };
export const NUMBER: Value = { is: 'number', texts: [SOME_NUMBER] };
export const UNKNOWN_NUMBER: Value = { is: 'number' };
export const LINES: Value = { is: 'text', isNew: true };
export const FILES: Value = { is: 'files' };
export const DATA: Value = { is: 'data' };
export const OBJECTS: Value = { is: 'objects' };
export const PICTURE: Value = { is: 'picture' };
export const TABLE: Value = { is: 'table' };
export const LIST: Value = { is: 'list' };

/** What may be known of a value without its text. */
export const TRAITS = ['isNew', 'isText', 'isLocal', 'isNow'] as const;

/** The most texts that are looked at for one value. */
const MOST_TEXTS = 100;

export const known = (...texts: string[]): Value => ({ is: 'text', texts });

/** Whether a text has characters that only stand for something here. */
export const hasMark = (text: string) => text.includes(HERE) || text.includes(SOME_NUMBER);

/** What is known of a value that is one of these. */
export function oneOf(values: readonly Value[]): Value {
  const [first = ANYTHING, ...others] = values;
  return others.reduce((one, other) => {
    const is = one.is === other.is ? one.is : commonKind(one, other);
    if (!one.texts || !other.texts || one.isList !== other.isList) {
      const shared = TRAITS.filter((trait) => one[trait] && other[trait]);
      return { is, ...Object.fromEntries(shared.map((trait) => [trait, true])) };
    }
    return limited({ ...one, is, texts: [...new Set([...one.texts, ...other.texts])] });
  }, first);
}

/** A list with these items. If one is itself a list, a text made of it would have blanks between its parts. */
export const listOf = (items: readonly Value[]): Value =>
  items.some(({ isList }) => isList) ? { is: oneOf(items).is } : flattened(items);

/** All items of these lists and values as one list. */
export function flattened(values: readonly Value[]): Value {
  if (values.length === 0) return LIST;
  return many(oneOf(values.map(itemOf)));
}

/** A list of any number of such values. */
export const many = (value: Value): Value =>
  value.texts ? { ...value, isList: true } : value.is === 'table' ? ANYTHING : value;

/** What is known of each item of a list. */
export const itemOf = ({ is, texts }: Value): Value => (texts ? { is, texts } : is === 'list' ? ANYTHING : { is });

/** What is known of a value once it was handed on: of a list, only its items are. */
export const handedOn = (value: Value): Value => (value.is === 'list' ? ANYTHING : value);

/** The whole numbers from one to another, in any direction. */
export function range(from: number, to: number): Value {
  const length = Math.abs(to - from) + 1;
  if (!(length <= MOST_TEXTS)) return many(NUMBER);
  const texts = Array.from({ length }, (_, index) => String(Math.min(from, to) + index));
  return { ...NUMBER, texts, isList: true };
}

/** The text that is put together from values. */
export function concatenated(values: readonly Value[]): Value {
  let texts = [''];
  for (const value of values) {
    if (!value.texts || value.isList || texts.length * value.texts.length > MOST_TEXTS) return TEXT;
    const added = texts.flatMap((start) =>
      value.texts!.map((end) => (canFollow(start, end) ? start + end : undefined)),
    );
    if (added.includes(undefined)) return TEXT;
    texts = added as string[];
  }
  return limited({ is: 'text', texts });
}

/** What `-f` puts together. Only whole values, and numbers with zeros before them, are filled in. */
export function formatted(template: Value, values: readonly Value[]): Value {
  if (template.texts?.length !== 1 || template.isList) return TEXT;
  const parts = template.texts[0]!.split(/\{(\d+)(?::([^{}]*))?\}/);
  const pieces: Value[] = [];
  for (let at = 0; at < parts.length; at += 3) {
    const [text, index, format] = parts.slice(at, at + 3) as [string, string?, string?];
    if (/[{}]/.test(text)) return TEXT;
    pieces.push(known(text));
    if (index !== undefined) pieces.push(withFormat(values[Number(index)] ?? TEXT, format));
  }
  return concatenated(pieces);
}

function withFormat(value: Value, format: string | undefined): Value {
  if (value.isNow) return now(format === undefined ? undefined : known(format));
  if (!value.texts || !format) return value;
  const [, digits, zeros] = /^(?:d(\d)|(0+))$/i.exec(format) ?? [];
  const width = digits ? Number(digits) : zeros?.length;
  if (value.is !== 'number' || width === undefined) return TEXT;
  return { ...value, texts: value.texts.map((number) => number.padStart(width, '0')) };
}

/** The present time in a format of .NET. It stays known, as the command runs at once. */
export function now(format: Value | undefined): Value {
  const [text] = format?.texts?.length === 1 ? format.texts : [];
  // Other letters stand for names in the user's language.
  if (!text || /[^\W\d_]/.test(text.replace(/yyyy|MM|dd|HH|mm|ss/g, '')) || /[\\/:%'"]/.test(text)) return TEXT;
  const time = new Date();
  const parts: Record<string, number> = {
    yyyy: time.getFullYear(),
    MM: time.getMonth() + 1,
    dd: time.getDate(),
    HH: time.getHours(),
    mm: time.getMinutes(),
    ss: time.getSeconds(),
  };
  return known(text.replace(/yyyy|MM|dd|HH|mm|ss/g, (part) => String(parts[part]).padStart(2, '0')));
}

/**
 * Whether a text can be put behind another one. A folder's whole path can't; and `*` stands for the name of a file that
 * was found, which for a drive is `C:\`.
 */
const canFollow = (start: string, end: string) =>
  start === '' || (!/^[~\0]/.test(end) && !(start.includes('*') && /[\\/]/.test(end)));

export const isSimple = ({ is }: Value) => is === 'text' || is === 'number';

/** Whether a value holds neither files nor other things that can be changed. */
export const isData = (value: Value) => isSimple(value) || value.is === 'data';

/** What two values of different kinds have in common. */
function commonKind(one: Value, other: Value): Value['is'] {
  if (isSimple(one) && isSimple(other)) return 'text';
  if (isData(one) && isData(other)) return 'data';
  return [one, other].every((value) => isData(value) || value.is === 'objects') ? 'objects' : 'anything';
}

const limited = (value: Value): Value =>
  value.texts!.length > MOST_TEXTS || value.texts!.some((text) => text.length > 10_000) ? { is: value.is } : value;
