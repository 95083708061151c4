/** What becomes of a part when a backup is merged: of a record that both have, the backup's counts. */
import { ACHIEVEMENTS_KEY, joinAchievements } from '../../common/achievements.ts';
import { isRecord, parseJson } from '../../common/json.ts';
import { partAbove } from '../../common/parts.ts';
import { SECRETS_KEY } from '../../common/protocol.ts';
import type { PartRows } from './rows.ts';

const UNLOCKED = `${ACHIEVEMENTS_KEY}/items`;

/** The text to write, after what it replaces has been cleared away. */
export function restoredPart(rows: PartRows, part: string, theirs: string, rev: number): string {
  const ours = rows.find(part)?.value;
  if (typeof ours !== 'string') return theirs;
  const [own, other] = [ours, theirs].map((text) => /(\[\]|\{\})$/.exec(text)?.[0]);
  // A list whose records lack ids is one text, and nothing may lie below it.
  if (own !== other) rows.put(part, null, '', rev);
  else if (own) clearMembers(rows, part, rev);
  return joinedText(part, ours, theirs);
}

/** Of a record that is replaced, the lists stay: they are merged themselves. */
function clearMembers(rows: PartRows, part: string, rev: number) {
  if (!rows.find(partAbove(part))?.value?.endsWith('[]')) return;
  for (const [name, text] of rows.children(part)) if (text !== '[]') rows.put(`${part}/${name}`, null, '', rev);
}

function joinedText(part: string, ours: string, theirs: string): string {
  // Of a record in a list, everything is the backup's.
  if (/^-?\d/.test(theirs)) return theirs;
  const [own, other] = [parseJson(ours), parseJson(theirs)];
  if (partAbove(part) === SECRETS_KEY) return JSON.stringify(joinKeys(own, other));
  if (partAbove(part) === UNLOCKED) return JSON.stringify(joinAchievements({ own }, { own: other }).own);
  return hasIds(own) && hasIds(other) ? JSON.stringify(joinById(own, other)) : theirs;
}

/** A service without a key keeps the one that it has here. Some keys are one text, JSON of keys by their services. */
function joinKeys(ours: unknown, theirs: unknown): unknown {
  const [own, other] = [ours, theirs].map((text) => parseJson(String(text)));
  if (!isRecord(own) || !isRecord(other)) return theirs || ours;
  return JSON.stringify({ ...own, ...Object.fromEntries(Object.entries(other).filter(([, key]) => key)) });
}

type Identified = { id: string }[];

const hasIds = (value: unknown): value is Identified =>
  Array.isArray(value) && value.every((each) => isRecord(each) && typeof each.id === 'string');

const joinById = (ours: Identified, theirs: Identified) => [
  ...new Map([...ours, ...theirs].map((each) => [each.id, each])).values(),
];
