/**
 * Keeps the memory the same here and on the server, which is the authority. Until a change has arrived there, a copy is
 * staged in the browser's local storage, with fingerprints of what it was based on: they tell later what was deleted.
 */
import { type MemoryBase, memoryBaseOf, mergeMemoryCore } from '../../common/memory-merge.ts';
import { type DiaryEntry, type MemoryCore, memoryCoreIsEmpty, normalizeMemoryCoreShape } from '../../common/memory.ts';
import type { MemoryCoreReply, MemoryCoreWrite } from '../../common/protocol/memory.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { isRecord, parseJson } from '../base/json.ts';
import { mayWrite, saveFailed, Store } from '../platform/store/index.ts';
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { memoryItemsFetch, memoryItemsProbe, type MemoryRequestError } from './requests.ts';

const MEMORY_STAGE_KEY = 'ostrel_memory_stage';

/** After a refusal, the server's newer copy is merged before the next attempt. */
const SAVE_ATTEMPTS = 3;

/** The copy last taken from the server: what differs from it has to be saved. */
let base: MemoryBase = new Map();
let rev = 0;
let damage: number | undefined;

let isRead = false;
/** Whether the page has had the server's copy. Before that, it may lack memories. */
export const memoryIsRead = () => isRead;

/** Reads the server's copy unless the page has had it. Never rejects. */
export async function readMemoryFirst() {
  if (!isRead) await refreshMemoryCore();
}

/** The staged copies that this page has written or taken over, by name. The next successful save clears them all. */
let staged: number[] = [];

/** The last save without an answer. The server may have received it all the same. */
let unanswered: { save: string; sent: MemoryBase } | null = null;

/** Loads what an earlier page couldn't save, then merges the server's copy. */
export function recoverStagedMemoryCore(): Promise<boolean> {
  takeStaged();
  return refreshMemoryCore();
}

/** Merges the server's copy and completes with whether it had anything new. Never rejects. */
export const refreshMemoryCore = (): Promise<boolean> =>
  inTurn(async () => {
    if ((await memoryItemsProbe()) === 'unavailable') return false;
    try {
      const isNew = await fetchCore();
      await sendChanges();
      return isNew;
    } catch (error) {
      console.warn('[记忆] 读取服务端记忆失败，保留本地数据', error);
      return false;
    }
  });

/** Saves the memory; to be called after every change. Completes once the server has answered. Never rejects. */
export function saveMemoryCore(): Promise<void> {
  // Staged first, since a summary has cost money and the page may be closed at any moment.
  const isStaged = stageMemory();
  changes.memory.call();
  return inTurn(async () => {
    if ((await memoryItemsProbe()) !== 'unavailable') await sendChanges();
    else console.warn('[记忆] 记忆库不可用，本轮改动只保留在页面');
    if (!isStaged && hasUnsaved()) saveFailed.call({ code: '', message: '记忆的改动只留在这个页面里' });
  });
}

/** Deletes the diary of these conversations. */
export async function forgetConversations(ids: ReadonlySet<string>) {
  const isKept = ({ conversationId }: DiaryEntry) => !ids.has(conversationId ?? '');
  await readMemoryFirst();
  const kept = state.memoryCore.diary.filter(isKept);
  if (kept.length === state.memoryCore.diary.length) return;
  state.memoryCore.diary = kept;
  await saveMemoryCore();
}

let lastExchange: Promise<unknown> = Promise.resolve();

/** One exchange with the server at a time, so that no reply arrives after a newer one. */
function inTurn<T>(exchange: () => Promise<T>): Promise<T> {
  const result = lastExchange.then(exchange);
  lastExchange = result;
  return result;
}

async function fetchCore(): Promise<boolean> {
  const { save, sent } = unanswered ?? { save: '', sent: base };
  const query = `?rev=${rev}&damage=${damage}&save=${save}`;
  const reply = await memoryItemsFetch<MemoryCoreReply>(ROUTES.memoryCore + query);
  unanswered = null;
  isRead = true;
  // If the server received the last save and lacks some of it now, that was deleted since, here or elsewhere.
  return mergeReply(reply, reply.isSaved ? sent : base);
}

/** A save bears the names of the staged copies, so that a later page can ask whether they have arrived. */
const saveName = () => staged.join();

async function sendChanges() {
  await mayWrite();
  try {
    if (unanswered) await fetchCore();
    if (hasUnsaved()) await writeToServer(SAVE_ATTEMPTS);
    // A change made during the request is still unsaved, and stays staged.
    if (!hasUnsaved()) clearStaged();
  } catch (error) {
    console.warn('[记忆] 保存到服务端失败，本轮只保留在页面', error);
  }
}

async function writeToServer(attempts: number): Promise<void> {
  const [save, sent] = [saveName(), memoryBaseOf(state.memoryCore)];
  const body: MemoryCoreWrite = {
    core: state.memoryCore,
    dropIds: [...base.keys()].filter((id) => !sent.has(id)),
    client: Store.clientId(),
    rev,
    save,
  };
  try {
    mergeReply(await memoryItemsFetch<MemoryCoreReply>(ROUTES.memoryCore, body), sent);
  } catch (error) {
    const { status = 0 } = error as MemoryRequestError;
    // Even a success doesn't count when its answer broke off.
    if (status < 400) unanswered = { save, sent };
    if (status !== 409 || attempts === 1) throw error;
    await fetchCore();
    await writeToServer(attempts - 1);
  }
}

/** Lays what has changed here since `since` over the server's copy. Returns whether that copy was taken. */
function mergeReply(reply: MemoryCoreReply, since = base): boolean {
  if (!reply.core) return false;
  const theirs = normalizeMemoryCoreShape(reply.core);
  const hasLost = damage !== undefined && (reply.damage ?? 0) > damage;
  ({ rev = 0, damage } = reply);
  base = memoryBaseOf(theirs);
  // An emptied memory has a revision, a new database has none.
  if (rev === 0 && memoryCoreIsEmpty(theirs) && !memoryCoreIsEmpty(state.memoryCore)) {
    console.warn('[记忆] 服务端记忆为空而本地非空，暂不采纳（防止空库覆盖本地）');
    return false;
  }
  // The server has lost entries to damage: they count as added here, so that it gets them back.
  const known = hasLost ? new Map([...since].filter(([id]) => base.has(id))) : since;
  state.memoryCore = mergeMemoryCore(known, state.memoryCore, theirs);
  changes.memory.call();
  return true;
}

function hasUnsaved(): boolean {
  const now = memoryBaseOf(state.memoryCore);
  return now.size !== base.size || String([...now]) !== String([...base]);
}

interface StagedMemoryCore {
  /** When the copy was staged; also its name. */
  at: number;
  core: MemoryCore;
  /** Older versions staged no fingerprints. */
  base?: [id: string, fingerprint: string][];
}

/** Returns false when local storage is full or forbidden. */
function stageMemory(): boolean {
  // Two tabs may stage in the same millisecond.
  const at = Date.now() + Math.random();
  try {
    writeStaged([{ at, core: state.memoryCore, base: [...base] }, ...stagedElsewhere()]);
    staged = [at];
    return true;
  } catch {
    // An earlier copy of this page may still be there.
    staged.push(at);
    return false;
  }
}

/** Takes what earlier tabs have staged, one copy after the other: each tells what its tab has changed. */
function takeStaged() {
  try {
    const [last, ...others] = readStaged();
    if (!last) return;
    state.memoryCore = normalizeMemoryCoreShape(last.core);
    base = new Map(last.base);
    for (const copy of others)
      state.memoryCore = mergeMemoryCore(new Map(copy.base), normalizeMemoryCoreShape(copy.core), state.memoryCore);
    staged = [last, ...others].map(({ at }) => at);
    unanswered = { save: saveName(), sent: memoryBaseOf(state.memoryCore) };
    changes.memory.call();
  } catch {
    // Local storage is forbidden.
  }
}

function clearStaged() {
  try {
    if (staged.length > 0) writeStaged(stagedElsewhere());
  } catch {
    // Local storage is forbidden.
  }
  staged = [];
}

/** The copies that other tabs have staged; some of those tabs may be closed already. */
const stagedElsewhere = () => readStaged().filter(({ at }) => !staged.includes(at));

/** All staged copies, the last first. */
function readStaged(): StagedMemoryCore[] {
  const stored: unknown = parseJson(Store.rawStage.get(MEMORY_STAGE_KEY) ?? '');
  if (!isRecord(stored) || !isRecord(stored.core)) return [];
  const { others, ...last } = stored as object as StagedMemoryCore & { others?: StagedMemoryCore[] };
  // Older versions kept a single copy.
  return [last, ...(others ?? [])];
}

function writeStaged([last, ...others]: StagedMemoryCore[]) {
  if (last) Store.rawStage.set(MEMORY_STAGE_KEY, JSON.stringify({ ...last, others }));
  else Store.rawStage.remove(MEMORY_STAGE_KEY);
}
