/** Keeps a record of this computer apart from another one of the backup that happens to have its id. */
import { parseJson } from '../../common/json.ts';
import { nameOf, partKey, Parts } from '../../common/parts.ts';
import { OPEN_CONVERSATION_KEY } from '../../common/protocol.ts';
import {
  CARDS_KEY,
  CATEGORIES_KEY,
  CONVERSATIONS_KEY,
  CURRENT_CARD_KEY,
  FAVORITES_KEY,
  FIRST_CARD_ID,
  idFor,
  RECORD_LISTS,
} from '../../common/record-lists.ts';
import type { PartRows } from './rows.ts';

/** The lists whose records others refer to, each by this member. */
const REFERENCES = {
  [CONVERSATIONS_KEY]: 'conversationId',
  [CARDS_KEY]: 'cardId',
  [CATEGORIES_KEY]: 'categoryId',
} as const;

/** Every device has a first card, and earlier versions numbered the conversations that had no ids. */
const isCommonId = (id: string) => id === FIRST_CARD_ID || /^conversation_\d+$/.test(id);

/** Where both sides have a record under an id that says little, ours gets another id, unless the two say the same. */
export function renameSameIds(ours: PartRows, theirs: PartRows, isAmbiguous: (part: string) => boolean, rev: number) {
  for (const list of Object.keys(REFERENCES) as (keyof typeof REFERENCES)[]) {
    const { says, prefix } = RECORD_LISTS[list];
    const read = (rows: PartRows, part: string, text: string) =>
      says(parseJson(new Parts([[list, '[]'], [part, text], ...rows.below(part)]).read(part)!) ?? {});
    for (const [name, text] of theirs.children(list)) {
      const part = `${list}/${name}`;
      const known = ours.find(part)?.value;
      if (typeof known !== 'string' || !(isAmbiguous(part) || isCommonId(nameOf(part)))) continue;
      const said = read(ours, part, known);
      if (said !== read(theirs, part, text)) rename(ours, list, nameOf(part), idFor(prefix, said), rev);
    }
  }
}

function rename(rows: PartRows, list: keyof typeof REFERENCES, from: string, to: string, rev: number) {
  const [old, part] = [partKey(list, from), partKey(list, to)];
  rows.put(part, rows.find(old)!.value, '', rev);
  for (const [below, text] of rows.below(old)) rows.put(part + below.slice(old.length), text, '', rev);
  rows.put(`${part}/id`, JSON.stringify(to), '', rev);
  rows.put(old, null, '', rev);

  const member = REFERENCES[list];
  const [before, after] = [from, to].map((id) => JSON.stringify(id)) as [string, string];
  for (const [name] of rows.children(CONVERSATIONS_KEY)) {
    const reference = `${CONVERSATIONS_KEY}/${name}/${member}`;
    if (rows.find(reference)?.value === before) rows.put(reference, after, '', rev);
  }
  for (const [name, text] of rows.children(FAVORITES_KEY))
    rows.put(
      `${FAVORITES_KEY}/${name}`,
      text.replace(`"${member}":${before}`, () => `"${member}":${after}`),
      '',
      rev,
    );
  for (const key of [OPEN_CONVERSATION_KEY, CURRENT_CARD_KEY])
    if (rows.find(key)?.value === from) rows.put(key, to, '', rev);
}
