/** Null for invalid JSON. Returns `any`, since others choose the shape. */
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

/** What is a record, or the JSON of one. Null for anything else. */
export function recordIn(value: unknown): Record<string, any> | null {
  const found: unknown = typeof value === 'string' ? parseJson(value) : value;
  return isRecord(found) ? found : null;
}

/** Empty for a record or a list: not every one can be made a text. */
export const asText = (value: unknown): string => (typeof value === 'object' ? '' : String(value ?? ''));

/** Empty for whatever isn't a text: others choose the type. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
