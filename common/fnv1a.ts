/**
 * 32-bit FNV-1a over the text's UTF-16 code units. Memories are stored under ids made of it, and so are the
 * vectors made of their words: any other result would orphan them.
 */
export function fnv1a(text: string): number {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at += 1) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return hash >>> 0;
}
