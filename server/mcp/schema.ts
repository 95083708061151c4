/**
 * Cleans the schema in which a server says what its tool takes, from all that isn't valid: because of one such schema,
 * providers refuse all tools, or every request.
 */
import { isRecord } from '../../common/json.ts';

type Schema = Record<string, any>;
/** Keeps what is valid of a keyword's value, undefined when that is nothing. `depth` levels below it are kept. */
type Keep = (value: unknown, depth: number) => unknown;

/** The most characters of a schema, which goes out with every request. Few have half of that. */
const MAX_LENGTH = 6000;
/** How many levels are kept. One that is too long is tried with fewer: what its arguments are called matters most. */
const DEPTHS = [16, 8, 6, 5, 4, 3, 2, 1];
const TYPES = new Set<unknown>(['string', 'number', 'integer', 'boolean', 'object', 'array', 'null']);

const only =
  (isRight: (value: unknown) => boolean): Keep =>
  (value) =>
    isRight(value) ? value : undefined;
const listOf =
  (isRight: (value: unknown) => boolean): Keep =>
  (value) => {
    const right = Array.isArray(value) ? new Set(value.filter(isRight)) : [];
    return [...right].length > 0 ? [...right] : undefined;
  };

const isText = (value: unknown) => typeof value === 'string';
const isNumber = (value: unknown) => typeof value === 'number';
const isCount = (value: unknown) => Number.isInteger(value) && Number(value) >= 0;
function isPattern(value: unknown): boolean {
  try {
    return isText(value) && Boolean(new RegExp(String(value), 'u'));
  } catch {
    return false;
  }
}
const isPlain = (value: unknown) => value === null || typeof value !== 'object';

const inner = (value: unknown, depth: number) => (isRecord(value) && depth > 0 ? validSchema(value, depth - 1) : {});
const named: Keep = (value, depth) =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, each]) => [name, inner(each, depth)]))
    : undefined;
const choice: Keep = (value, depth) =>
  Array.isArray(value) && value.length > 0 ? value.map((each) => inner(each, depth)) : undefined;

/** What is kept of these keywords' values. All others stay as they are. */
const KEYWORDS: Readonly<Record<string, Keep>> = {
  type: (value, depth) => (TYPES.has(value) ? value : listOf((each) => TYPES.has(each))(value, depth)),
  title: only(isText),
  description: only(isText),
  enum: listOf(isPlain),
  const: only(isPlain),
  minimum: only(isNumber),
  maximum: only(isNumber),
  // In older schemas this is true, beside the minimum.
  exclusiveMinimum: only(isNumber),
  exclusiveMaximum: only(isNumber),
  pattern: only(isPattern),
  minLength: only(isCount),
  maxLength: only(isCount),
  minItems: only(isCount),
  maxItems: only(isCount),
  required: listOf(isText),
  properties: named,
  additionalProperties: (value, depth) => (typeof value === 'boolean' ? value : inner(value, depth)),
  // In older schemas this may be a list, with one schema for each place.
  items: (value, depth) => (Array.isArray(value) ? { anyOf: choice(value, depth) } : inner(value, depth)),
  anyOf: choice,
  oneOf: choice,
  allOf: choice,
  $defs: named,
  definitions: named,
  $ref: only(isText),
};

function validSchema(schema: Schema, depth: number): Schema {
  const kept = Object.entries(schema).flatMap(([keyword, given]) => {
    const value = Object.hasOwn(KEYWORDS, keyword) ? KEYWORDS[keyword]!(given, depth) : given;
    return value === undefined ? [] : [[keyword, value] as const];
  });
  // Providers refuse a list without `items`.
  return { ...(schema.type === 'array' && { items: {} }), ...Object.fromEntries(kept) };
}

/** Keywords that may not stand at the top: there, providers take no choices, but only an object with its properties. */
const REFUSED_AT_TOP = ['oneOf', 'anyOf', 'allOf', 'enum', 'not'];

export function acceptable(given: unknown): object {
  for (const depth of DEPTHS) {
    const schema = schemaWith(depth, given);
    if (JSON.stringify(schema).length <= MAX_LENGTH) return schema;
  }
  return { type: 'object', properties: {} };
}

function schemaWith(depth: number, given: unknown): Schema {
  const { properties = {}, ...others } = inner(given, depth);
  const rest = Object.entries(others).filter(([keyword]) => !REFUSED_AT_TOP.includes(keyword));
  const schema: Schema = { ...Object.fromEntries(rest), type: 'object', properties };
  return withoutUnused(
    JSON.parse(JSON.stringify(schema), (keyword, value) =>
      keyword === '$ref' && typeof value === 'string' && !leadsToSchema(value, schema) ? undefined : value,
    ),
  );
}

function referencesIn(schema: Schema): string[] {
  const references: string[] = [];
  JSON.stringify(schema, (keyword, value) => {
    if (keyword === '$ref' && typeof value === 'string') references.push(value);
    return value;
  });
  return references;
}

/** Leaves out definitions to which no reference leads: some servers add those of all their tools to each. */
function withoutUnused({ $defs = {}, definitions = {}, ...schema }: Schema): Schema {
  const groups: Schema = { $defs, definitions };
  const used: Schema = {};
  const parts = [schema];
  for (const part of parts)
    for (const reference of referencesIn(part)) {
      const [, group = '', name = ''] = reference.split('/');
      if (!Object.hasOwn(groups, group) || !Object.hasOwn(groups[group], name)) continue;
      used[group] ??= {};
      if (Object.hasOwn(used[group], name)) continue;
      used[group][name] = groups[group][name];
      parts.push(groups[group][name]);
    }
  return { ...schema, ...used };
}

function leadsToSchema(ref: string, root: Schema): boolean {
  const [start, ...path] = ref.split('/');
  let at: any = root;
  for (const name of path) at = at && Object.hasOwn(at, name) ? at[name] : null;
  return start === '#' && isRecord(at);
}
