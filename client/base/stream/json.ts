/** The text as a JSON value; null when it is empty or no JSON. Providers choose the shape, hence `any`. */
export function parseJson(text: string): any {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
