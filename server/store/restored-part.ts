/** What becomes of a part when a backup is merged: of a record that both have, the backup's counts. */
import { ACHIEVEMENTS_KEY, joinAchievements } from '../../common/achievements.ts';
import { isRecord, parseJson, recordIn } from '../../common/json.ts';
import { idFor } from '../../common/own-ids.ts';
import { jsonOf, nameOf, partAbove, partKey } from '../../common/parts.ts';
import { SECRETS_KEY, UNREADABLE } from '../../common/protocol/store-keys.ts';
import { saidIn } from '../../common/record-lists.ts';
import { putAside } from './old-forms.ts';
import type { PartRows } from './rows.ts';

const UNLOCKED = `${ACHIEVEMENTS_KEY}/items`;

/** The text to write, after what it replaces has been cleared away. */
export function restoredPart(rows: PartRows, part: string, theirs: string, rev: number): string {
  const ours = rows.find(part)?.value;
  if (typeof ours !== 'string') return theirs;
  if (ours !== theirs && staysBeside(rows, part, ours, theirs, rev)) return ours;
  const [own, other] = [ours, theirs].map((text) => /(\[\]|\{\})$/.exec(text)?.[0]);
  // A list whose records lack ids is one text, and nothing may lie below it.
  if (own !== other) rows.put(part, null, '', rev);
  else if (own) clearMembers(rows, part, rev);
  return joinedText(part, ours, theirs);
}

/** Whether ours stays. What can't be read never replaces what can, and two that say different things are both kept. */
function staysBeside(rows: PartRows, part: string, ours: string, theirs: string, rev: number): boolean {
  const [own, other] = [ours, theirs].map((text) => parseJson(jsonOf(text)));
  // Values may also be plain texts, such as the name of the theme.
  const isJson = partAbove(part) !== '' || [own, other].some((value) => value && typeof value === 'object');
  if (part.startsWith(UNREADABLE) || (isJson && own !== null && other === null && theirs !== 'null')) {
    putAside(rows, part, theirs, rev);
    return true;
  }
  if (isJson && own === null && ours !== 'null') putAside(rows, part, ours, rev);
  return isRecordOfList(theirs) && keepBoth(rows, part, own, other, theirs, rev);
}

/** Messages and favourites never change their text: with another one, it is another record. */
function keepBoth(rows: PartRows, part: string, own: unknown, other: unknown, theirs: string, rev: number): boolean {
  if (!isRecord(own) || !isRecord(other) || saidIn(own) === saidIn(other)) return false;
  const id = idFor(nameOf(part), saidIn(other));
  const place = theirs.slice(0, theirs.indexOf(' '));
  rows.put(partKey(partAbove(part), id), `${place} ${JSON.stringify({ ...other, id })}`, '', rev);
  return true;
}

const isRecordOfList = (text: string) => /^-?\d/.test(text);

/** Of a record that is replaced, the lists stay: they are merged themselves. */
function clearMembers(rows: PartRows, part: string, rev: number) {
  if (!rows.find(partAbove(part))?.value?.endsWith('[]')) return;
  for (const [name, text] of rows.children(part)) if (text !== '[]') rows.put(`${part}/${name}`, null, '', rev);
}

function joinedText(part: string, ours: string, theirs: string): string {
  // Of a record in a list, everything is the backup's.
  if (isRecordOfList(theirs)) return theirs;
  const [own, other] = [parseJson(ours), parseJson(theirs)];
  if (partAbove(part) === SECRETS_KEY) return JSON.stringify(joinKeys(own, other));
  if (partAbove(part) === UNLOCKED) return JSON.stringify(joinAchievements({ own }, { own: other }).own);
  return hasIds(own) && hasIds(other) ? JSON.stringify(joinById(own, other)) : theirs;
}

/** A service without a key keeps the one that it has here. Those of providers are one member. */
function joinKeys(ours: unknown, theirs: unknown): unknown {
  const [own, other] = [recordIn(ours), recordIn(theirs)];
  if (!own || !other) return (!own && theirs) || ours;
  return JSON.stringify({ ...own, ...Object.fromEntries(Object.entries(other).filter(([, key]) => key)) });
}

type Identified = { id: string }[];

const hasIds = (value: unknown): value is Identified =>
  Array.isArray(value) && value.every((each) => isRecord(each) && typeof each.id === 'string');

const joinById = (ours: Identified, theirs: Identified) => [
  ...new Map([...ours, ...theirs].map((each) => [each.id, each])).values(),
];
