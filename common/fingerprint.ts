/** A short hash that tells texts apart. */
export function fingerprint(text: string | null): string {
  if (text === null) return '';
  let [a, b] = [0x9e3779b9, 0x85ebca6b];
  for (let at = 0; at < text.length; at++) {
    a = Math.imul(a ^ text.charCodeAt(at), 0x5f356495);
    b = Math.imul(b ^ text.charCodeAt(at), 0x1b873593);
  }
  return [text.length, a >>> 0, b >>> 0].map((number) => number.toString(36)).join('.');
}
