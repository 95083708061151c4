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

/** Empty for whatever isn't a text: others choose the type. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
