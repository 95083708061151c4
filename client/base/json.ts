/** The text as a JSON value; null when it is empty or no JSON. Providers choose the shape, hence `any`. */
export function parseJson(text: string): any {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** A table for names from outside: `constructor`, which every other object has, is none of them. */
export function lookupTable<T>(entries: Record<string, T>): Readonly<Record<string, T | undefined>> {
  return Object.freeze(Object.assign(Object.create(null), entries));
}

/** A JSON object: neither null nor a list. */
export function isRecord(value: unknown): value is Record<string, any> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
