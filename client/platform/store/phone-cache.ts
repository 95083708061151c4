/**
 * The phone app's copy of the values on its own disk: the last state that the server had, never what this page hasn't
 * delivered. The page can start from it while the server still does.
 */
import { firstPlace, isBefore, partAbove, placeInList, splitPart, valueKeyOf } from '../../../common/parts.ts';
import { SECRETS_KEY } from '../../../common/protocol/store-keys.ts';
import type { PartTree, StorePatch } from '../../../common/protocol/store.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { withTimeout } from '../../base/with-timeout.ts';
import type { AppData } from '../phone/app-data.ts';
import type { ConfirmedState, HistoryQuestion, LoadedStore } from './backend.ts';
import { blobOf, historiesIn, longHistories, readHistories, writeHistories } from './cache-histories.ts';
import { deleteOldFiles, readOldFile } from './cache-old-files.ts';
import { isLongSample, restoreSample, SAMPLE_MARK } from './cache-sample.ts';
import { isDataKey } from './keys.ts';

/** The folder of the cache, and that of the next one until it is complete. */
const FOLDER = 'store-cache';
const NEXT = 'store-cache-next';
/** What a page needs at its start: one record from part to text. Written last. The text under `STAMP` tells its state. */
const START = 'start.json';
const HISTORIES = 'histories';
/** What has changed since, a line for each time. */
const JOURNAL = 'changes';

const STAMP = '';
type Stamp = Pick<LoadedStore, 'rev' | 'damage' | 'cut'>;

/** The damage of a cache of unknown state: no server counts as much, so the page loads everything from there. */
const UNSURE = Infinity;

/** The longest wait for the cache. */
const READ_MS = 8000;

/** How long after the last news of the server a cache that is missing or outdated is written. */
const COLLECT_MS = 3000;

/** The journal is read at each start, so a longer one gives way to a new cache. */
const JOURNAL_LENGTH = 200_000;

/** How long an import waits for the old copy to be deleted. */
const DELETION_MS = 15_000;

const nothing = () => {};

type Changes = Iterable<[part: string, text: string | null]>;

export class PhoneCache {
  readonly #data: () => AppData | null;
  readonly #confirmed: () => ConfirmedState | null;
  readonly #giveBack: (parts: PartTree) => void;
  /** Whether there is a cache that the journal continues. */
  #isCurrent = false;
  /** Whether the page has what an older version has left, or there is nothing. */
  #hasOldValues = false;
  #histories: ReturnType<typeof readHistories> | undefined;
  /** The histories of which the cache has a file, since a start needs only their ends. */
  #cut: readonly string[] = [];
  /** What has changed since the cache was written. */
  readonly #changes = new Map<string, string | null>();
  /** The parts of which the journal doesn't know yet that they have changed. */
  readonly #news = new Set<string>();
  #journalLength = 0;
  #isDue = false;
  #work: Promise<void> = Promise.resolve();
  /** Whether nothing is written: during an import, and after a failure. */
  #isHeld = false;

  /**
   * `confirmed` gives null while the page has something else than the server. `giveBack` sends the server what it has never
   * had.
   */
  constructor(data: () => AppData | null, confirmed: () => ConfirmedState | null, giveBack: (parts: PartTree) => void) {
    this.#data = data;
    this.#confirmed = confirmed;
    this.#giveBack = giveBack;
  }

  /** The last known state, without the user's keys; null when there is none, or when it takes too long to read. */
  async read(): Promise<LoadedStore | null> {
    const data = this.#data();
    if (!data) return null;
    const reading = readCache(data);
    // It may also finish what an earlier page had begun to write.
    this.#work = reading.then(nothing, nothing);
    const found = await withTimeout(reading, READ_MS, '').catch(() => null);
    if (!found) return null;
    this.#hasOldValues = true;
    this.#isCurrent = found.journal !== null;
    this.#cut = found.cached.cut;
    this.#journalLength = found.journal?.length ?? 0;
    this.#keep(found.changes);
    return found.cached;
  }

  /** Answers a question for histories. Null when they aren't here. */
  async histories(question: HistoryQuestion): Promise<LoadedStore | null> {
    const data = this.#data();
    if (!data || !this.#isCurrent) return null;
    this.#histories ??= readHistories(data, `${FOLDER}/${HISTORIES}`, this.#cut);
    const found = await this.#histories.then((pieces) => historiesIn(pieces, question)).catch(nothing);
    if (!found) {
      console.warn('[Store] 本机缓存里较早的消息读不出来，等本机服务给');
      this.markOutdated();
      return null;
    }
    putAll(
      found.parts,
      [...this.#changes].filter(([part]) => Object.hasOwn(found.parts, partAbove(part))),
    );
    // The page has everything now.
    if ('after' in question && !found.next) this.#histories = undefined;
    return { ...found, whole: false, cut: [], rev: 0, damage: 0 };
  }

  /** To be called with what the page has heard from the server, or what that has after a save. */
  note(changes: Changes, isSaved = false) {
    for (const [part, text] of changes) {
      this.#news.add(part);
      this.#changes.set(part, text);
    }
    // The app may end, and the next start have nothing else to show. The page takes the changes first.
    setTimeout(() => this.#afterWork((data, state) => this.#writeLine(data, state, isSaved ? changes : [])));
    this.writeSoon();
  }

  /** To be called when the files show another state than the server's: they will be written anew. */
  markOutdated() {
    this.#isCurrent = false;
  }

  #keep(changes: Changes) {
    for (const [part, text] of changes) this.#changes.set(part, text);
  }

  /** To be called when the page may have become complete. */
  writeSoon() {
    if (this.#isDue) return;
    this.#isDue = true;
    setTimeout(() => {
      this.#isDue = false;
      this.#afterWork(async (data, state) => {
        const isCurrent = this.#isCurrent && this.#journalLength < JOURNAL_LENGTH;
        if (state && !state.isCut && !isCurrent) await this.#replace(data, state);
      });
    }, COLLECT_MS);
  }

  /** Writes once all is written that was begun before. */
  #afterWork(write: (data: AppData, state: ConfirmedState | null) => Promise<void>) {
    this.#work = this.#work.then(async () => {
      const data = this.#data();
      if (!data || this.#isHeld) return;
      try {
        await write(data, this.#confirmed());
      } catch (error) {
        // The disk may be full. What is there still shows a state that the server had.
        this.#isHeld = true;
        console.warn('[Store] 本机缓存没能更新（不影响保存）', error);
        await removeFolder(data, NEXT).catch(() => {});
      }
    });
  }

  async #replace(data: AppData, state: ConfirmedState) {
    // A page that has begun before it could read them doesn't have these.
    const old = this.#hasOldValues ? null : await readOldFile(data);
    this.#hasOldValues = true;
    // The next cache follows when the server has answered.
    if (old) this.#giveBack(old.parts);
    else await this.#writeWhole(data, state);
  }

  async #writeWhole(data: AppData, { parts, revision, damage }: ConfirmedState) {
    const { histories, earlier } = longHistories(parts);
    const stamp: Stamp = { rev: revision, damage, cut: histories.map(({ list }) => list) };
    const texts = [...parts.keys()]
      .filter((part) => !earlier.has(part))
      .map((part): [string, string] => [part, parts.get(part)!]);
    this.#news.clear();
    this.#changes.clear();
    this.#histories = undefined;
    await removeFolder(data, NEXT);
    await data.mkdir(NEXT);
    await data.write(`${NEXT}/${JOURNAL}`, '');
    await writeHistories(data, `${NEXT}/${HISTORIES}`, histories);
    const start = jsonOf([[STAMP, JSON.stringify(stamp)], ...forFile(texts)]);
    await data.write(`${NEXT}/${START}`, await blobOf(start));
    await putInPlace(data);
    this.#journalLength = 0;
    this.#cut = stamp.cut;
    this.#isCurrent = true;
  }

  /**
   * Adds a line to the journal. While the page has something else than the server, only what was just saved is sure: that
   * line has no revision, so the next page also asks for what it lacks.
   */
  async #writeLine(data: AppData, state: ConfirmedState | null, saved: Changes) {
    if (!this.#isCurrent) return;
    const known: Changes = state ? [...this.#news].map((part) => [part, state.parts.get(part) ?? null]) : saved;
    const changes = [...forFile(known)];
    if (state) {
      this.#news.clear();
      this.#keep(changes);
    }
    if (changes.length === 0) return;
    const line = `\n${JSON.stringify({ rev: state?.revision, parts: Object.fromEntries(changes) })}`;
    this.#journalLength += line.length;
    await data.append(`${FOLDER}/${JOURNAL}`, line);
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
    this.#isCurrent = false;
    const data = this.#data();
    if (!data) return;
    // Otherwise the next start gives the server what it has never had.
    if (this.#hasOldValues && this.#confirmed()) await deleteOldFiles(data);
    for (const folder of [NEXT, FOLDER]) await removeFolder(data, folder);
  }
}

/** Puts changes into a tree. Null removes a part and all below it. */
function putAll(tree: PartTree, changes: Iterable<[part: string, text: string | null]>) {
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

/**
 * Puts changes into a state that has only the ends of some histories, and leaves those ends without gaps: earlier messages
 * come with those around them.
 */
export function putNews(
  { parts, cut }: Pick<LoadedStore, 'parts' | 'cut'>,
  changes: Iterable<[string, string | null]>,
) {
  const starts = new Map(cut.map((list) => [list, firstPlace(parts[list])]));
  const isShown = ([part, text]: [string, string | null]) => {
    const [above, name] = splitPart(part);
    const start = text !== null && starts.get(above);
    return !start || !isBefore(placeInList(name, text), start);
  };
  putAll(parts, [...changes].filter(isShown));
}

/** What of these texts may lie in a file, and how. */
function* forFile<Text extends string | null>(
  entries: Iterable<[part: string, text: Text]>,
): Generator<[string, Text]> {
  for (const [part, text] of entries) {
    // Keys stay out of it, also in the copy of a table that couldn't be read.
    if (!isDataKey(valueKeyOf(part)) || part.includes(SECRETS_KEY)) continue;
    yield [part, isLongSample(part, text) ? (SAMPLE_MARK as Text) : text];
  }
}

/** Reads a file of texts by their keys; null when it is missing, broken or empty. */
async function readRecord(data: AppData, path: string): Promise<Record<string, string> | null> {
  const record: unknown = parseJson(await data.readText(path));
  return isRecord(record) && Object.keys(record).length > 0 ? (record as Record<string, string>) : null;
}

interface FoundCache {
  cached: LoadedStore;
  /** Null when no journal can continue this. */
  journal: string | null;
  /** What the journal has added, in its order. */
  changes: [part: string, text: string | null][];
}

async function readCache(data: AppData): Promise<FoundCache | null> {
  const next = await readRecord(data, `${NEXT}/${START}`);
  // The app was ended before this one had taken its place.
  if (next) await putInPlace(data);
  const start = next ?? (await readRecord(data, `${FOLDER}/${START}`));
  if (!start) {
    const cached = await readOldFile(data);
    return cached && { cached, journal: null, changes: [] };
  }
  const { [STAMP]: state, ...texts } = start;
  const stamp: Stamp = JSON.parse(state!);
  const journal = await data.readText(`${FOLDER}/${JOURNAL}`);
  const { rev, changes } = readJournal(journal);
  const parts: PartTree = {};
  putAll(parts, Object.entries(texts));
  putNews({ parts, cut: stamp.cut }, changes);
  const damage = (await restoreSample(data, parts)) ? stamp.damage : UNSURE;
  return { cached: { ...stamp, parts, whole: true, rev: rev || stamp.rev, damage }, journal, changes };
}

/** The changes in a journal, and the revision of the last one; 0 without any. */
function readJournal(journal: string): Pick<FoundCache, 'changes'> & { rev: number } {
  const found: ReturnType<typeof readJournal> = { rev: 0, changes: [] };
  for (const line of journal.split('\n')) {
    // The app may have been ended while it wrote a line.
    const change = parseJson(line);
    if (!isRecord(change)) continue;
    for (const entry of Object.entries(change.parts as StorePatch)) found.changes.push(entry);
    found.rev = (change.rev as number | undefined) ?? found.rev;
  }
  return found;
}

async function removeFolder(data: AppData, path: string) {
  // Without this file, the others count for nothing.
  await data.deleteFile(`${path}/${START}`);
  await data.discard(path);
}

/** Puts the next cache, which is complete, in the place of the old one. */
async function putInPlace(data: AppData) {
  await deleteOldFiles(data);
  await removeFolder(data, FOLDER);
  await data.rename(NEXT, FOLDER);
}

function* jsonOf(texts: Iterable<[part: string, text: string]>): Generator<string> {
  let mark = '{';
  for (const [part, text] of texts) {
    yield `${mark}${JSON.stringify(part)}:${JSON.stringify(text)}`;
    mark = ',';
  }
  yield '}';
}
