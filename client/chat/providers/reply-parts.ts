import { isRecord } from '../../base/json.ts';

/** The entries of a list in a reply, all or those of one type. Whatever isn't a list counts as an empty one. */
export function entriesOf(list: unknown, type?: string): Record<string, any>[] {
  const entries = Array.isArray(list) ? list.filter(isRecord) : [];
  return type ? entries.filter((entry) => entry.type === type) : entries;
}

/** All texts of such entries, joined. */
export function joinTexts(entries: Record<string, any>[], member = 'text'): string {
  return entries.map((entry) => entry[member]).join('');
}
