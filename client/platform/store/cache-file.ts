/**
 * The phone app's copy of the values on its own disk: the last state that the server had, never what this page hasn't
 * delivered. The page can start from it while the server still does.
 */
import { inParts, isWhole, partAbove, partsIn, splitPart, valueKeyOf } from '../../../common/parts.ts';
import { APP_FOLDERS, CLONE_SAMPLE_FILE } from '../../../common/protocol/server.ts';
import { SECRETS_KEY, SETTINGS_KEY } from '../../../common/protocol/store-keys.ts';
import type { PartTree, StorePatch } from '../../../common/protocol/store.ts';
import { generateId } from '../../base/ids.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { withTimeout } from '../../base/with-timeout.ts';
import { appData } from '../phone/files.ts';
import type { OstrelFilesPlugin } from '../phone/shell.ts';
import { readText, removeFile, writeText } from '../phone/text-files.ts';
import type { ConfirmedState, HistoryQuestion, LoadedStore } from './backend.ts';
import { historiesIn, longHistories, readHistories, writeHistories } from './cache-histories.ts';
import { isDataKey } from './keys.ts';

/**
 * What a page needs at its start: one record from key to text, as parts of values. The text under `STAMP` says which state
 * it is.
 */
const FILE = 'store.cache.json';
/** The next such file, until it is complete. */
const NEXT = 'store.cache.next';
/** The histories of this file, and those of the next. */
const HISTORIES = ['store.cache.histories-0', 'store.cache.histories-1'] as const;
/** What has changed since: the id of the file, then a line for each change. */
const JOURNAL = 'store.cache.changes';
/** Where older versions kept whole values. */
const OLD_FILE = 'store.json';

const STAMP = '';
interface Stamp {
  id: string;
  rev: number;
  damage: number;
  /** The histories of which only the end is in the file, and where they are whole. */
  cut: string[];
  slot: 0 | 1;
}

/** How long changes are collected before they are written. */
const COLLECT_MS = 3000;

/** The journal is read at each start, so it is given up when it is longer than this and a tenth of the files. */
const JOURNAL_LENGTH = 200_000;

/** How long an import waits for the old copy to be deleted. */
const DELETION_MS = 15_000;

/** A longer recording isn't kept twice: the server has it as a file. */
const SAMPLE_LIMIT = 64 * 1024;
const SAMPLE = `${SETTINGS_KEY}/mimoTtsCloneSample`;
const SAMPLE_MARK = JSON.stringify(`file:${CLONE_SAMPLE_FILE.split('/').pop()}`);
const SAMPLE_TYPES = { wav: 'audio/wav', mp3: 'audio/mpeg', bin: 'audio/wav' };

/** `lacks` names the values of which only the server has everything. */
export type CachedStore = LoadedStore & { lacks: readonly string[] };

export class CacheFile {
  readonly #files: () => OstrelFilesPlugin | null;
  readonly #confirmed: () => ConfirmedState | null;
  /** The file that the journal continues; empty when there is none, or it shows another state than the server's. */
  #id = '';
  /** The revision up to which file and journal have everything. */
  #revision = 0;
  #damage = 0;
  /** The file of the histories, and how to know that they belong to this one. */
  #histories: { slot: 0 | 1; id: string } = { slot: 0, id: '' };
  #pieces: Promise<Awaited<ReturnType<typeof readHistories>>> | undefined;
  /** What has changed since the file was written. */
  readonly #changes = new Map<string, string | null>();
  #length = 0;
  #journalLength = 0;
  /** What is still to be added to the journal. */
  #lines: string[] = [];
  #isDue = false;
  #work: Promise<void> = Promise.resolve();
  #isHeld = false;
  #hasFailed = false;

  /** `confirmed` gives null while the page's copy isn't complete, or not what the server has. */
  constructor(files: () => OstrelFilesPlugin | null, confirmed: () => ConfirmedState | null) {
    this.#files = files;
    this.#confirmed = confirmed;
  }

  /** The last known state; null when there is none. */
  async read(): Promise<CachedStore | null> {
    const files = this.#files();
    if (!files) return null;
    const record = (await readRecord(files, FILE)) ?? (await finishSwap(files)) ?? (await readRecord(files, OLD_FILE));
    if (!record) return null;
    const stamp: Stamp | null = parseJson(record[STAMP] ?? '');
    delete record[STAMP];
    const parts = stamp ? {} : inParts(record);
    if (stamp) {
      putAll(parts, Object.entries(record));
      await this.#continue(files, stamp, parts);
    }
    const lacks = (await restoreSample(files, parts)) ? [SECRETS_KEY] : [SECRETS_KEY, SETTINGS_KEY];
    // Of an old file nobody knows the state, so the page takes everything from the server.
    const { damage, cut } = stamp ?? { damage: Infinity, cut: [] };
    return { parts, whole: true, cut, rev: this.#revision, damage, lacks };
  }

  /** Answers a question for histories. Null when they aren't here. */
  async histories(question: HistoryQuestion): Promise<LoadedStore | null> {
    const files = this.#files();
    const { slot, id } = this.#histories;
    if (!files || !id) return null;
    this.#pieces ??= readHistories(files, HISTORIES[slot], id);
    const pieces = await this.#pieces;
    if (!pieces) return null;
    const { parts, next } = await historiesIn(pieces, question);
    putAll(
      parts,
      [...this.#changes].filter(([part]) => Object.hasOwn(parts, partAbove(part))),
    );
    // The page has everything now.
    if ('after' in question && !next) this.#pieces = undefined;
    return { parts, next, whole: false, cut: [], rev: this.#revision, damage: this.#damage };
  }

  /** Adds the journal to what was read, and goes on from there. */
  async #continue(files: OstrelFilesPlugin, { id, rev, damage, slot }: Stamp, parts: PartTree) {
    this.#id = id;
    this.#histories = { slot, id };
    this.#revision = rev;
    this.#damage = damage;
    const journal = await readText(files, JOURNAL);
    const [owner, ...lines] = journal.split('\n');
    if (owner !== id) return;
    this.#journalLength = journal.length;
    for (const line of lines) {
      // The app may have been ended while it wrote a line.
      const change = parseJson(line);
      if (!isRecord(change)) continue;
      const changes = Object.entries(change.parts as StorePatch);
      putAll(parts, changes);
      this.#keep(changes);
      this.#revision = change.rev as number;
    }
  }

  /** Notes what the server has answered when asked for what has changed since a revision. */
  noteLoad({ parts, whole, rev, damage }: LoadedStore, since: number) {
    if (whole || damage !== this.#damage) {
      this.#id = this.#histories.id = '';
      this.#revision = rev;
    }
    this.#note(partsIn(parts), since, rev);
  }

  /** Notes a save as the server has accepted it. */
  noteSave(patch: StorePatch, rev: number) {
    // Only the server knows what has become of a whole value. The page asks it.
    if (!Object.entries(patch).some(([part, text]) => isWhole(part, text)))
      this.#note(Object.entries(patch), rev - 1, rev);
  }

  #note(changes: Iterable<[part: string, text: string | null]>, since: number, rev: number) {
    this.writeSoon();
    // An answer that was overtaken has nothing new.
    if (!this.#id || rev < this.#revision) return;
    // After a gap, the next start asks for what is missing here.
    if (since <= this.#revision) this.#revision = rev;
    const kept = [...forFile(changes)];
    this.#keep(kept);
    if (kept.length > 0)
      this.#lines.push(`\n${JSON.stringify({ rev: this.#revision, parts: Object.fromEntries(kept) })}`);
  }

  #keep(changes: readonly (readonly [part: string, text: string | null])[]) {
    for (const [part, text] of changes) this.#changes.set(part, text);
  }

  /** To be called when the page may have become complete. */
  writeSoon() {
    if (this.#hasFailed || this.#isHeld || this.#isDue) return;
    this.#isDue = true;
    setTimeout(() => {
      this.#isDue = false;
      this.#work = this.#work.then(() => this.#write());
    }, COLLECT_MS);
  }

  async #write() {
    const files = this.#files();
    if (!files || this.#isHeld) return;
    try {
      const isCurrent = this.#id && this.#journalLength < JOURNAL_LENGTH + this.#length / 10;
      const whole = isCurrent ? null : this.#confirmed();
      // The page may not have taken the last answer yet.
      if (whole && whole.revision >= this.#revision) await this.#writeWhole(files, whole);
      else if (this.#lines.length > 0) await this.#writeLines(files);
    } catch (error) {
      // The disk may be full. What is there still shows a state that the server had.
      this.#hasFailed = true;
      this.#id = '';
      console.warn('[Store] 本机缓存没能更新（不影响保存）', error);
      await removeFile(files, NEXT).catch(() => {});
    }
  }

  async #writeWhole(files: OstrelFilesPlugin, { parts, revision, damage }: ConfirmedState) {
    const id = generateId();
    const slot = this.#histories.slot === 0 ? 1 : 0;
    this.#histories.id = '';
    this.#pieces = undefined;
    const { histories, earlier } = longHistories(parts);
    const stamp: Stamp = { id, rev: revision, damage, cut: histories.map(({ list }) => list), slot };
    const texts = [...parts.keys()]
      .filter((part) => !earlier.has(part))
      .map((part): [string, string] => [part, parts.get(part)!]);
    // Later changes belong behind this file.
    this.#id = id;
    this.#revision = revision;
    this.#damage = damage;
    this.#lines = [];
    this.#changes.clear();
    this.#journalLength = 0;
    this.#length = await writeHistories(files, HISTORIES[slot], id, histories);
    this.#length += await writeText(files, NEXT, jsonOf([[STAMP, JSON.stringify(stamp)], ...forFile(texts)]));
    await putInPlace(files);
    this.#histories = { slot, id };
  }

  async #writeLines(files: OstrelFilesPlugin) {
    const text = this.#lines.splice(0).join('');
    const isNew = this.#journalLength === 0;
    this.#journalLength += await writeText(files, JOURNAL, [isNew ? this.#id + text : text], !isNew);
  }

  /**
   * Deletes everything before an import, since the next start would take it for the newest. The returned function lets
   * the page go on if nothing was imported.
   */
  async hold(): Promise<() => void> {
    this.#isHeld = true;
    const goOn = () => {
      this.#isHeld = false;
      this.writeSoon();
    };
    try {
      await withTimeout(this.#deleteAll(), DELETION_MS, '手机上的旧缓存没能删除，请再试一次');
    } catch (error) {
      goOn();
      throw error;
    }
    return goOn;
  }

  async #deleteAll() {
    await this.#work;
    this.#id = this.#histories.id = '';
    this.#lines = [];
    const files = this.#files();
    // What is oldest goes first: the app may be ended in between.
    if (files) for (const path of [OLD_FILE, NEXT, FILE, JOURNAL, ...HISTORIES]) await removeFile(files, path);
  }
}

/** Puts changes into a tree. Null removes a part and all below it. */
export function putAll(tree: PartTree, changes: Iterable<[part: string, text: string | null]>) {
  for (const [part, text] of changes) {
    const [above, name] = splitPart(part);
    if (text !== null) {
      (tree[above] ??= Object.create(null) as PartTree[string])[name] = text;
      continue;
    }
    putAll(
      tree,
      Object.keys(tree[part] ?? {}).map((inner) => [`${part}/${inner}`, null]),
    );
    delete tree[part];
    delete tree[above]?.[name];
  }
}

/** What of these texts may lie in a file, and how. */
function* forFile<Text extends string | null>(
  entries: Iterable<[part: string, text: Text]>,
): Generator<[string, Text]> {
  for (const [part, text] of entries) {
    // Keys stay out of it, also in the copy of a table that couldn't be read.
    if (!isDataKey(valueKeyOf(part)) || part.includes(SECRETS_KEY)) continue;
    const isLong = part === SAMPLE && (text?.length ?? 0) > SAMPLE_LIMIT + '""'.length;
    yield [part, isLong ? (SAMPLE_MARK as Text) : text];
  }
}

/** Puts the recording back in the place of its mark. False when the file is gone: it then counts as not set. */
async function restoreSample(files: OstrelFilesPlugin, parts: PartTree): Promise<boolean> {
  const [settings, name] = splitPart(SAMPLE);
  if (parts[settings]?.[name] !== SAMPLE_MARK) return true;
  for (const [ending, type] of Object.entries(SAMPLE_TYPES)) {
    const path = `${APP_FOLDERS.service}/${CLONE_SAMPLE_FILE}.${ending}`;
    const { data } = await files.readFile({ path, directory: appData(files) }).catch(() => ({ data: '' }));
    if (!data) continue;
    parts[settings][name] = JSON.stringify(`data:${type};base64,${data}`);
    return true;
  }
  delete parts[settings][name];
  return false;
}

/** Reads a file of texts by their keys; null when it is missing, broken or empty. */
async function readRecord(files: OstrelFilesPlugin, path: string): Promise<Record<string, string> | null> {
  const record: unknown = parseJson(await readText(files, path));
  return isRecord(record) && Object.keys(record).length > 0 ? (record as Record<string, string>) : null;
}

/** Takes the next file into use if the app was ended when only that was left. */
async function finishSwap(files: OstrelFilesPlugin) {
  const record = await readRecord(files, NEXT);
  if (record) await putInPlace(files);
  return record;
}

async function putInPlace(files: OstrelFilesPlugin) {
  await removeFile(files, FILE);
  await files.rename({ from: NEXT, to: FILE, directory: appData(files) });
}

function* jsonOf(texts: Iterable<[part: string, text: string]>): Generator<string> {
  let mark = '{';
  for (const [part, text] of texts) {
    yield `${mark}${JSON.stringify(part)}:${JSON.stringify(text)}`;
    mark = ',';
  }
  yield '}';
}
