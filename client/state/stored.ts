/** Reads and writes the user's records, each a JSON text under its key of the store. */
import { UNREADABLE } from '../../common/protocol/store-keys.ts';
import { Store } from '../platform/store/index.ts';

/**
 * Reads a value of the store. `absent` is returned when there is none. For a text that can't be read, or that holds
 * something else, `unreadable` is returned, and the text is put aside first: the next save would replace it.
 */
export function readStored<T, Absent, Unreadable>(
  key: string,
  fits: (value: unknown) => value is T,
  { absent, unreadable }: { absent: Absent; unreadable: Unreadable },
): T | Absent | Unreadable {
  const text = Store.getItem(key);
  if (!text) return absent;
  try {
    const value: unknown = JSON.parse(text);
    if (fits(value)) return value;
  } catch {
    // Unreadable text is put aside below, like a value of the wrong kind.
  }
  putAside(key, text);
  return unreadable;
}

export function writeStored(key: string, value: unknown) {
  Store.setItem(key, typeof value === 'string' ? value : JSON.stringify(value));
}

function putAside(key: string, text: string) {
  const copy = UNREADABLE + key;
  console.error(`[Store] ${key} 的内容无法读取，原文已保留在 ${copy}`);
  writeStored(copy, text);
}
