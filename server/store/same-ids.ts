/** Keeps records apart that happen to have the same id, one on this computer and one in a backup. */
import { parseJson } from '../../common/json.ts';
import { idFor } from '../../common/own-ids.ts';
import { nameOf, partKey, Parts } from '../../common/parts.ts';
import { OPEN_CONVERSATION_KEY, TASK_STORE_KEY } from '../../common/protocol/store-keys.ts';
import {
  CARDS_KEY,
  CATEGORIES_KEY,
  CONVERSATIONS_KEY,
  CURRENT_CARD_KEY,
  FAVORITES_KEY,
  FIRST_CARD_ID,
  RECORD_LISTS,
} from '../../common/record-lists.ts';
import type { PartRows } from './rows.ts';

/** The lists whose records others refer to, each by this member. */
const REFERENCES = {
  [CONVERSATIONS_KEY]: 'conversationId',
  [CARDS_KEY]: 'cardId',
  [CATEGORIES_KEY]: 'categoryId',
} as const;

/**
 * Whether many devices have this id: each has a first card, and earlier versions numbered the conversations that had no
 * ids.
 */
const isCommonId = (id: string) => id === FIRST_CARD_ID || /^conversation_\d+$/.test(id);

/** Gives our record another id where both sides have one under an id that says little, unless the two say the same. */
export function renameSameIds(ours: PartRows, theirs: PartRows, isAmbiguous: (part: string) => boolean, rev: number) {
  for (const list of Object.keys(REFERENCES) as (keyof typeof REFERENCES)[]) {
    const { says, prefix } = RECORD_LISTS[list];
    const read = (rows: PartRows, part: string, text: string) =>
      says(parseJson(new Parts([[list, '[]'], [part, text], ...rows.below(part)]).read(part)!) ?? {});
    const renamed = new Map<string, string>();
    for (const [name, text] of theirs.children(list)) {
      const part = `${list}/${name}`;
      const known = ours.find(part)?.value;
      if (typeof known !== 'string' || !(isAmbiguous(part) || isCommonId(nameOf(part)))) continue;
      const said = read(ours, part, known);
      if (said === read(theirs, part, text)) continue;
      let id = idFor(prefix, said);
      // Another record may say the same.
      for (let times = 1; ours.find(partKey(list, id)); times++) id = idFor(prefix, said + times);
      rename(ours, part, partKey(list, id), rev);
      renamed.set(nameOf(part), id);
    }
    if (renamed.size > 0) renameReferences(ours, REFERENCES[list], renamed, rev);
  }
}

function rename(rows: PartRows, old: string, part: string, rev: number) {
  rows.put(part, rows.find(old)!.value, '', rev);
  for (const [below, text] of rows.below(old)) rows.put(part + below.slice(old.length), text, '', rev);
  rows.put(`${part}/id`, JSON.stringify(nameOf(part)), '', rev);
  rows.put(old, null, '', rev);
}

/** Changes whatever refers to a renamed record. */
function renameReferences(rows: PartRows, member: string, renamed: ReadonlyMap<string, string>, rev: number) {
  const newId = (json: string | null | undefined) => renamed.get(parseJson(json ?? ''));
  for (const list of [CONVERSATIONS_KEY, TASK_STORE_KEY])
    for (const [name] of rows.children(list)) {
      const part = `${list}/${name}/${member}`;
      const id = newId(rows.find(part)?.value);
      if (id) rows.put(part, JSON.stringify(id), '', rev);
    }
  const reference = new RegExp(`(?<="${member}":)"[^"]*"`);
  for (const [name, text] of rows.children(FAVORITES_KEY)) {
    const id = newId(reference.exec(text)?.[0]);
    if (id)
      rows.put(
        `${FAVORITES_KEY}/${name}`,
        text.replace(reference, () => JSON.stringify(id)),
        '',
        rev,
      );
  }
  for (const key of [OPEN_CONVERSATION_KEY, CURRENT_CARD_KEY]) {
    const id = renamed.get(rows.find(key)?.value ?? '');
    if (id) rows.put(key, id, '', rev);
  }
}
