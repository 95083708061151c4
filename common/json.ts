/** The value of a JSON text; null when it is invalid. Returns `any`, since others choose the shape. */
export function parseJson(text: string): any {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** A JSON object: neither null nor an array. */
export function isRecord(value: unknown): value is Record<string, any> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** A record, given as it is or as JSON. Null for anything else. */
export function recordIn(value: unknown): Record<string, any> | null {
  const found: unknown = typeof value === 'string' ? parseJson(value) : value;
  return isRecord(found) ? found : null;
}

/** Any simple value as a text. Empty for a record or a list: not every one can be made a text. */
export const asText = (value: unknown): string => (typeof value === 'object' ? '' : String(value ?? ''));

/** The value if it is a text, else an empty one: others choose the type. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
