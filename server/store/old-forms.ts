/** Brings what older versions, other programs and damage have left in a store into the parts of today. */
import { fingerprint } from '../../common/fingerprint.ts';
import { asText, isRecord, parseJson } from '../../common/json.ts';
import { changesTo, changesToText, nameOf, PARTED_KEYS, partKey, Parts } from '../../common/parts.ts';
import { UNREADABLE } from '../../common/protocol/store-keys.ts';
import type { StorePatch } from '../../common/protocol/store.ts';
import { CARDS_KEY, FIRST_CARD_ID, messagesFrom, recordListOf, SINGLE_CARD_KEY } from '../../common/record-lists.ts';
import type { PartRows } from './rows.ts';

export interface OldForms {
  /** The records whose ids don't say which they are: others in their lists had the same, or it was a number. */
  ambiguous: ReadonlySet<string>;
  /** The values that could not be read. Their texts have been put aside. */
  unreadable: ReadonlySet<string>;
}

export function bringUpToDate(rows: PartRows): OldForms {
  const rev = rows.revision() + 1;
  const ambiguous = new Set<string>();
  const unreadable = new Set<string>();
  const write = (patch: StorePatch) => {
    for (const [part, text] of Object.entries(patch)) rows.put(part, text, '', rev);
  };

  listSingleCard(rows, rev);
  for (const key of PARTED_KEYS) {
    const text = rows.find(key)?.value;
    const list = recordListOf(key);
    if (typeof text !== 'string' || text === (list ? '[]' : '{}')) continue;
    const stored: unknown = parseJson(text);
    const records = list && Array.isArray(stored) ? stored.filter(isRecord) : [];
    for (const id of ambiguousIds(records)) ambiguous.add(partKey(key, id));
    const value = list ? list.read(records) : isRecord(stored) && stored;
    const isWhole = list ? Array.isArray(stored) && records.length === stored.length : value;
    if (text && !isWhole) putAside(rows, key, text, rev);
    if (value && (isWhole || records.length > 0)) {
      write(changesToText(new Parts(), key, JSON.stringify(value)));
    } else {
      write({ [key]: null });
      if (text) unreadable.add(key);
    }
  }
  for (const [above, text] of rows.wholeHistories()) {
    const part = `${above}/messages`;
    const stored: unknown = parseJson(text);
    if (!Array.isArray(stored)) putAside(rows, part, text, rev);
    write(changesTo(new Parts(), part, messagesFrom(stored, nameOf(above))));
  }
  return { ambiguous, unreadable };
}

function ambiguousIds(records: readonly Record<string, unknown>[]): string[] {
  const seen = new Set<unknown>();
  const ambiguous: string[] = [];
  for (const { id } of records) {
    if (typeof id !== 'string' || seen.has(id)) ambiguous.push(asText(id));
    seen.add(id);
  }
  return ambiguous;
}

/** Puts the only card of older versions into a list: beside one, it would count for nothing. */
function listSingleCard(rows: PartRows, rev: number) {
  const card: unknown = parseJson(rows.find(SINGLE_CARD_KEY)?.value ?? '');
  const list = rows.find(CARDS_KEY)?.value || '[]';
  if (!isRecord(card) || list !== '[]' || rows.children(CARDS_KEY).length > 0) return;
  rows.put(CARDS_KEY, JSON.stringify([{ ...card, id: FIRST_CARD_ID }]), '', rev);
  rows.put(SINGLE_CARD_KEY, null, '', rev);
}

/** Keeps a text under a key that no other text has. */
export function putAside(rows: PartRows, part: string, text: string, rev: number) {
  const key = part.startsWith(UNREADABLE) ? part : UNREADABLE + part;
  const known = rows.find(key)?.value ?? text;
  rows.put(known === text ? key : `${key}_${fingerprint(text)}`, text, '', rev);
}
