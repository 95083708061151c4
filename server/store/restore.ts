import type { DatabaseSync } from 'node:sqlite';
import { ACHIEVEMENTS_KEY, joinAchievements } from '../../common/achievements.ts';
import { isRecord, parseJson, recordIn } from '../../common/json.ts';
import { idFor } from '../../common/own-ids.ts';
import { jsonOf, nameOf, partAbove, partKey } from '../../common/parts.ts';
import type { ImportMode } from '../../common/protocol/backup.ts';
import { SECRETS_KEY, TASK_STORE_KEY, UNREADABLE } from '../../common/protocol/store-keys.ts';
import { saidIn } from '../../common/record-lists.ts';
import { bringUpToDate, type OldForms, putAside } from './old-forms.ts';
import type { PartRows } from './rows.ts';
import { renameSameIds } from './same-ids.ts';

/** What tells how far a conversation has come: the later one counts, since all messages stay. An id begins with its time. */
const LATEST: readonly string[] = ['updatedAt', 'summarisedTo'];

const UNLOCKED = `${ACHIEVEMENTS_KEY}/items`;

/** The values of a backup in today's form. */
export interface RestoredValues extends OldForms {
  rows: PartRows;
}

/**
 * Takes the values of a backup, whose database is also attached as `backup`. If both have a record, the backup's
 * counts. Returns the revision in which all was written. SQL copies whatever needs no thought, since none of hundreds
 * of thousands of messages should pass through Node.
 */
export function restoreValues(database: DatabaseSync, rows: PartRows, theirs: RestoredValues, mode: ImportMode) {
  const { ambiguous } = bringUpToDate(rows);
  const rev = rows.revision() + 1;
  const reminded = remindedSince(rows, theirs.rows);
  if (mode === 'merge') {
    renameSameIds(rows, theirs.rows, (part) => ambiguous.has(part) || theirs.ambiguous.has(part), rev);
    replaceRecords(database, rev);
    for (const part of differingParts(database))
      rows.put(part, restoredPart(rows, part, theirs.rows.find(part)!.value!, rev), '', rev);
  } else {
    // What can't be read never replaces what can.
    deleteOthers(database, theirs.unreadable, rev);
  }
  copyParts(database, mode, rev);
  for (const [part, text] of reminded) rows.put(part, text, '', rev);
  if (rows.revision() < rev) rows.repeatNewest(rev);
  return rev;
}

/**
 * What has become of the backup's tasks where the user has been reminded since: the persona would say the same once more,
 * and too late.
 */
function remindedSince(ours: PartRows, theirs: PartRows): [part: string, text: string | null][] {
  return theirs.children(TASK_STORE_KEY).flatMap(([name]): [string, string | null][] => {
    const task = `${TASK_STORE_KEY}/${name}`;
    const [own, other] = [ours, theirs].map((rows) => Number(rows.find(`${task}/nextAt`)?.value ?? NaN));
    if (own! > other!) return [[`${task}/nextAt`, String(own)]];
    const isOver = ours.find(task)?.value === null && other! <= Date.now();
    return isOver ? [[task, null]] : [];
  });
}

/** Takes the backup's records in lists, unless there are parts below, or another text under the same id. */
function replaceRecords(database: DatabaseSync, rev: number) {
  const isWhole = (value: string) => `substr(${value}, -2) NOT IN ('[]', '{}')`;
  const json = (value: string) => `substr(${value}, instr(${value}, ' ') + 1)`;
  // What can't be read becomes null, which equals nothing.
  const said = (value: string) =>
    `CASE WHEN json_valid(${json(value)}) THEN coalesce(${json(value)} ->> 'text', ${json(value)} ->> 'content', '') END`;
  const replace = database.prepare(`
    UPDATE main.store_parts AS ours SET value = theirs.value, save = '', rev = ? FROM backup.store_parts AS theirs
    WHERE ours.above = theirs.above AND ours.name = theirs.name AND ours.value <> theirs.value
    AND theirs.value GLOB '[0-9]*' AND ${isWhole('ours.value')} AND ${isWhole('theirs.value')}
    AND ${said('ours.value')} = ${said('theirs.value')}`);
  replace.run(rev);
}

/**
 * The parts that differ, each behind the part above it. Also those that say the same, but may have parts below; they
 * are never long.
 */
function differingParts(database: DatabaseSync): string[] {
  const differing = database.prepare(`
    SELECT above, name FROM backup.store_parts AS theirs JOIN main.store_parts AS ours USING (above, name)
    WHERE ours.value IS NOT NULL AND (ours.value <> theirs.value OR octet_length(theirs.value) < 32) ORDER BY above`);
  return differing.all().map(({ above, name }) => (above ? `${above}/${name}` : String(name)));
}

/** Deletes what the backup lacks, except for some values. */
function deleteOthers(database: DatabaseSync, kept: ReadonlySet<string>, rev: number) {
  const remove = database.prepare(`
    UPDATE main.store_parts AS ours SET value = NULL, rev = ? WHERE value IS NOT NULL
    AND iif(above = '', name, substr(above, 1, instr(above || '/', '/') - 1)) NOT IN (SELECT value FROM json_each(?))
    AND NOT EXISTS (
      SELECT 1 FROM backup.store_parts AS theirs
      WHERE theirs.above = ours.above AND theirs.name = ours.name AND theirs.value IS NOT NULL)`);
  remove.run(rev, JSON.stringify([...kept]));
}

/** Copies the backup's parts. When merging, those that are here have been dealt with. */
function copyParts(database: DatabaseSync, mode: ImportMode, rev: number) {
  const copy = database.prepare(`
    INSERT INTO main.store_parts SELECT above, name, value, '', ? FROM backup.store_parts
    WHERE value IS NOT NULL ORDER BY rowid
    ON CONFLICT (above, name) DO UPDATE SET value = excluded.value, save = '', rev = excluded.rev
    ${mode === 'merge' ? 'WHERE value IS NULL' : ''}`);
  copy.run(rev);
}

/** The text to write for a part that both have, after what it replaces has been cleared away. */
function restoredPart(rows: PartRows, part: string, theirs: string, rev: number): string {
  const ours = rows.find(part)?.value;
  if (typeof ours !== 'string') return theirs;
  if (ours !== theirs && staysBeside(rows, part, ours, theirs, rev)) return ours;
  const [own, other] = [ours, theirs].map((text) => /(\[\]|\{\})$/.exec(text)?.[0]);
  // A list whose records lack ids is one text, and nothing may lie below it.
  if (own !== other) rows.put(part, null, '', rev);
  else if (own) clearMembers(rows, part, rev);
  return joinedText(part, ours, theirs);
}

/**
 * Whether our text stays. What can't be read never replaces what can, and two that say different things are both kept.
 */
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

/**
 * Keeps both records under one id, if they are of a kind that never changes its text, such as messages and favourites:
 * with another text, it is another record.
 */
function keepBoth(rows: PartRows, part: string, own: unknown, other: unknown, theirs: string, rev: number): boolean {
  if (!isRecord(own) || !isRecord(other) || saidIn(own) === saidIn(other)) return false;
  const id = idFor(nameOf(part), saidIn(other));
  const place = theirs.slice(0, theirs.indexOf(' '));
  rows.put(partKey(partAbove(part), id), `${place} ${JSON.stringify({ ...other, id })}`, '', rev);
  return true;
}

const isRecordOfList = (text: string) => /^-?\d/.test(text);

/** Deletes the members of a record that is replaced, except for what is merged itself, such as lists. */
function clearMembers(rows: PartRows, part: string, rev: number) {
  if (!rows.find(partAbove(part))?.value?.endsWith('[]')) return;
  for (const [name, text] of rows.children(part))
    if (text !== '[]' && !LATEST.includes(name)) rows.put(`${part}/${name}`, null, '', rev);
}

function joinedText(part: string, ours: string, theirs: string): string {
  // A record in a list is taken from the backup as a whole.
  if (isRecordOfList(theirs)) return theirs;
  if (LATEST.includes(nameOf(part))) return ours > theirs ? ours : theirs;
  const [own, other] = [parseJson(ours), parseJson(theirs)];
  if (partAbove(part) === SECRETS_KEY) return JSON.stringify(joinKeys(own, other));
  if (partAbove(part) === UNLOCKED) return JSON.stringify(joinAchievements({ own }, { own: other }).own);
  return hasIds(own) && hasIds(other) ? JSON.stringify(joinById(own, other)) : theirs;
}

/**
 * Joins the keys of services. One without a key in the backup keeps the one that it has here. Those of providers are
 * one member.
 */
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
