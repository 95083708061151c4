export { isRecord } from '../../common/json.ts';

/** Null for invalid JSON. Returns `any`, since providers choose the shape. */
export function parseJson(text: string): any {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** Safe to look up with input from outside: unlike an object literal, it has no `constructor`. */
export function lookupTable<T>(entries: Record<string, T>): Readonly<Record<string, T | undefined>> {
  return Object.freeze(Object.assign(Object.create(null), entries));
}
