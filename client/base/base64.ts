export function toBase64(bytes: Uint8Array & { toBase64?(): string }): string {
  // Newer browsers have a function for this, which is many times as fast.
  if (bytes.toBase64) return bytes.toBase64();
  const pieces: string[] = [];
  // The bytes are converted in pieces, since the number of arguments is limited. `Reflect.apply` is several times as
  // fast as a spread.
  for (let at = 0; at < bytes.length; at += 0x8000) {
    pieces.push(Reflect.apply(String.fromCharCode, null, bytes.subarray(at, at + 0x8000)));
  }
  return btoa(pieces.join(''));
}

/** Decodes base64; null for any other text. */
export function fromBase64(text: string): Uint8Array<ArrayBuffer> | null {
  try {
    const characters = atob(text);
    const bytes = new Uint8Array(characters.length);
    for (let at = 0; at < bytes.length; at++) bytes[at] = characters.charCodeAt(at);
    return bytes;
  } catch {
    return null;
  }
}

/** The text that stands in base64, also in the form for addresses; null where there is none. */
export function textFromBase64(text: string): string | null {
  const bytes = fromBase64(text.replaceAll('-', '+').replaceAll('_', '/'));
  try {
    return bytes && new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}
