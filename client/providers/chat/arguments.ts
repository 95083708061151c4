/** Reads the arguments of a tool call as the tool's schema wants them, where a model means the right thing but slips. */
import { recordIn } from '../../../common/json.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { parseModelJson } from '../../base/model-json.ts';

type Arguments = Record<string, unknown>;

/**
 * Arguments that are no JSON object as they stand: encoded twice, written twice, behind an empty object, or with a slip
 * in them. Null where their meaning isn't certain, as when they end too early.
 */
export function mendedArguments(raw: string, schema: unknown): Arguments | null {
  const once = withoutRepetition(raw.trim().replace(/^\{\}\s*(?=\{)/, ''));
  const valid = recordIn(parseJson(once));
  if (valid) return valid;
  const mended: unknown = parseModelJson(once);
  if (!isRecord(mended)) return null;
  // A parameter that the tool doesn't have may be the rest of another one's text.
  const known = (isRecord(schema) && schema.properties) || mended;
  return Object.keys(mended).every((key) => key in known) ? mended : null;
}

/** The first half of a text that says the same twice, else the whole text. */
function withoutRepetition(text: string): string {
  const middle = text.length / 2;
  const first = text.slice(0, middle).trimEnd();
  return first === text.slice(middle).trimStart() ? first : text;
}

/** The arguments with each value in the type that the schema wants. */
export function fittedArguments(args: Arguments, schema: unknown): Arguments {
  const properties: unknown = isRecord(schema) && schema.properties;
  if (!isRecord(properties)) return args;
  return Object.fromEntries(Object.entries(args).map(([key, value]) => [key, fitted(value, properties[key])]));
}

/** A value in the type that the schema wants, where it has another one but can mean only one thing. */
function fitted(value: unknown, schema: unknown): unknown {
  if (!isRecord(schema) || value === null) return value;
  const wanted = [schema.type ?? []].flat().flatMap((type) => TYPES[type] ?? []);
  const isWanted = wanted.length === 0 || wanted.some((type) => type.has(value));
  const meant = isWanted ? value : (wanted.map((type) => type.read(value)).find((read) => read !== undefined) ?? value);
  if (Array.isArray(meant)) return meant.map((item) => fitted(item, schema.items));
  return isRecord(meant) ? fittedArguments(meant, schema) : meant;
}

interface Type {
  has(value: unknown): boolean;
  /** What a value of another type means; undefined where that isn't certain. */
  read(value: unknown): unknown;
}

const TYPES: Partial<Record<string, Type>> = {
  string: {
    has: (value) => typeof value === 'string',
    // Such as the text of a JSON file
    read: (value) => (typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value)),
  },
  integer: { has: Number.isInteger, read: (value) => numberIn(value, /^-?\d{1,15}$/) },
  number: { has: Number.isFinite, read: (value) => numberIn(value, /^-?\d{1,15}(\.\d+)?$/) },
  boolean: {
    has: (value) => typeof value === 'boolean',
    read: (value) => (/^(true|false)$/i.test(String(value)) ? /^true$/i.test(String(value)) : undefined),
  },
  object: { has: isRecord, read: (value) => recordIn(value) ?? undefined },
  array: { has: Array.isArray, read: listIn },
};

const numberIn = (value: unknown, form: RegExp) => (form.test(String(value).trim()) ? Number(value) : undefined);

function listIn(value: unknown): unknown[] | undefined {
  if (typeof value !== 'string') return [value];
  const list: unknown = parseJson(value);
  if (Array.isArray(list)) return list;
  // "a, b" may be one item or two.
  return /[,，、;；\n]/.test(value) ? undefined : [value];
}
