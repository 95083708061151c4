export { asText, isRecord, parseJson, textOf } from '../../common/json.ts';

/** A table that is safe to look up with input from outside: unlike an object literal, it has no `constructor`. */
export function lookupTable<T>(entries: Record<string, T>): Readonly<Record<string, T | undefined>> {
  return Object.freeze(Object.assign(Object.create(null), entries));
}
