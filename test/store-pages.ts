/** Pages with the real store, before a server whose values lie in memory. */
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, vi } from 'vitest';
import type { LoadedStore, Question, Save, SaveOutcome, StoreBackend } from '../client/platform/store/backend.ts';
import { createPhoneBackend } from '../client/platform/store/phone-backend.ts';
import { createStore } from '../client/platform/store/store.ts';
import { SyncedParts } from '../client/platform/store/synced-parts.ts';
import type { StoreMessage, StorePatch, StoreWrite } from '../common/protocol/store.ts';
import { migrate } from '../server/database.ts';
import { leavePictures } from '../server/store/pictures.ts';
import type { MessageForm } from '../server/store/rows.ts';
import { Values } from '../server/store/values.ts';
import { type Disk, phoneFiles } from './phone-files.ts';

/** Gives each test of a file a clock that it moves itself, and keeps what the pages log out of its output. */
export function moveTimeByHand() {
  beforeEach(() => {
    // From here on timers fire only when a test advances the clock. Promises still settle by
    // themselves.
    vi.useFakeTimers();
    vi.spyOn(console, 'log').mockImplementation(() => {});
    vi.spyOn(console, 'warn').mockImplementation(() => {});
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
}

/** The server's values in memory, behind a connection that can be down, slow, or lose its answers. */
export function fakeServer(data: Record<string, string> = {}) {
  // `restore` puts a new object here. The functions below read the variable at each call, so pages
  // that are already open meet the new values.
  let values = new Values(migrate(new DatabaseSync(':memory:')));
  // Connected pages by client id. `listen` enters a page; disconnecting or killing it takes it
  // out, and it then hears of no change.
  const pages = new Map<string, (message: StoreMessage) => void>();
  const server = {
    // A getter, like `rev`: a plain property would keep what was stored when the server was made.
    get data() {
      return values.texts();
    },
    get rev() {
      return values.revision();
    },
    up: true,
    latency: 5,
    losesAnswers: false,
    received: [] as StorePatch[],
    historyLoads: 0,
    refuse: null as ((patch: StorePatch) => SaveOutcome | null) | null,
    pages,
    /** Replaces everything by a backup, or by what could be saved from damage. */
    restore(backup: Record<string, string>, damage = 0) {
      const database = new DatabaseSync(':memory:');
      database.exec(`PRAGMA application_id = ${damage}`);
      values = new Values(migrate(database));
      // Goes past `server.write`, so connected pages hear nothing of the restoration and meet it
      // at their next load or save.
      values.write({ data: backup });
    },
    write(write: StoreWrite, from = '') {
      const { rev, data, late } = values.write(write);
      if (rev === 0) return { rev, late };
      const message: StoreMessage = { type: 'store-change', parts: true, data, from, rev };
      // The writer is left out, since it gets the revision as its answer. The others hear the
      // change after `latency` ms, so the clock has to move first. `up` isn't asked here; `save`
      // and `handOver` check it before they write.
      for (const [page, hear] of pages) if (page !== from) setTimeout(hear, server.latency, message);
      return { rev, late };
    },
  };
  server.write({ data });

  const load = (question: Question, withPictures = true): LoadedStore | null => {
    if (!server.up) return null;
    const bare = new Set<string>();
    // The set is filled while `find` runs, so it may be turned into an array only afterwards.
    const loaded = find(question, withPictures ? undefined : leavePictures(bare));
    return { ...loaded, bare: [...bare] };
  };
  const find = (question: Question, form?: MessageForm): LoadedStore => {
    // What the answers have in common. It is spread first, so that a branch can replace `whole` or
    // `cut` by its own value.
    const rest = { whole: false, cut: [], rev: values.revision(), damage: values.damage };
    if ('history' in question) {
      const json = Buffer.concat([...values.historiesJson(question.history)]).toString();
      return { ...rest, parts: JSON.parse(json) };
    }
    if ('before' in question) {
      // Kept as pairs because two results come from them. If `a` has no earlier messages left and
      // `b` has, `parts` holds both lists and `cut` is just `b`.
      const ends = Object.entries(question.before).map(
        ([list, place]) => [list, values.earlier(list, place, question.limit, form)] as const,
      );
      const parts = Object.fromEntries(ends.map(([list, { messages }]) => [list, Object.fromEntries(messages)]));
      return { ...rest, parts, cut: ends.filter(([, { hasMore }]) => hasMore).map(([list]) => list) };
    }
    if ('after' in question) {
      server.historyLoads++;
      return { ...rest, ...values.historiesAfter(question.after, question.limit ?? Infinity, form) };
    }
    // A page at revision 0 has nothing to add changes to and gets the outline, marked as whole.
    // The same happens if `since` returns null for its revision.
    const changed = question.parts > 0 ? values.since(question.parts) : null;
    return changed ? { ...rest, parts: changed } : { ...rest, ...values.outline(form), whole: true };
  };
  const wait = () => new Promise((done) => setTimeout(done, server.latency));

  const backend = (client: string, isPhone: boolean): Omit<StoreBackend, 'listen'> => ({
    loadNow: (question) => load(question),
    async load(question) {
      // The answer is fixed before the wait. A write that arrives during the latency is not in it,
      // as with a real answer already under way.
      const loaded = load(question, isPhone);
      await wait();
      return loaded;
    },
    async save({ id, patch, ...rest }: Save) {
      // This wait is the way to the server, the one below the way back. `up` is read in between: a
      // connection lost on the way there stops the save, one lost later doesn't.
      await wait();
      if (!server.up) return { kind: 'unreachable' };
      // A refused patch is neither written nor listed in `received`.
      const refusal = server.refuse?.(patch);
      if (refusal) return refusal;
      server.received.push(patch);
      const written = server.write({ data: patch, parts: true, save: id, ...rest }, client);
      await wait();
      // The patch is written by now. With `losesAnswers` the page hears the same as if it had
      // never arrived, and can't tell the two apart.
      return server.losesAnswers ? { kind: 'unreachable' } : { kind: 'accepted', ...written };
    },
    handOver({ id, patch, ...rest }) {
      // `up` counts at the moment of handing over. The timer doesn't depend on the page, so the
      // write arrives even if the page is killed meanwhile.
      if (server.up)
        setTimeout(() => server.write({ data: patch, parts: true, save: id, ...rest }, client), server.latency);
    },
  });
  return { server, backend };
}

export type Fake = ReturnType<typeof fakeServer>;
export type Page = ReturnType<typeof openPageNow>;

/** A browser's local storage. `room` is for keys and texts together. */
export function browser(room = Infinity) {
  const entries = new Map<string, string>();
  return {
    entries,
    getItem: (key: string) => entries.get(key) ?? null,
    setItem(key: string, value: string) {
      const others = [...entries].filter(([other]) => other !== key);
      // Counts all entries with the new text in place of the old one. With a room of 10, `ab` with
      // `1234` takes 6; adding `cd` with `567` makes 11, so it throws and the map stays as it was.
      if ([...others, [key, value]].flat().join('').length > room) throw new DOMException('', 'QuotaExceededError');
      entries.set(key, value);
    },
    removeItem: (key: string) => void entries.delete(key),
    keys: () => [...entries.keys()],
  };
}

/** A phone with the app: its disk, and whether the server inside the app starts. */
export const phone = () => ({
  ...browser(),
  disk: new Map() as Disk,
  /** The call to the disk by which the app is ended. */
  lastCall: Infinity,
  /** How many ms after the page the shell brings its files. */
  filesAfter: 0,
  ready: Promise.resolve('http://127.0.0.1'),
});

/**
 * A browser lacks the phone's fields, so the code below recognises a phone by `disk` or `ready`.
 */
export type Device = ReturnType<typeof browser> & Partial<ReturnType<typeof phone>>;

let pageCount = 0;

/** A page whose first load has ended. */
export async function openPage(fake: Fake, storage: Device) {
  const page = openPageNow(fake, storage);
  await vi.advanceTimersByTimeAsync(storage.disk ? 2000 : fake.server.latency);
  return page;
}

export function openPageNow({ server, backend }: Fake, storage: Device) {
  const clientId = `page${++pageCount}`;
  const failures: { code: string; message: string }[] = [];
  const changes: string[][] = [];
  // Until `listen` replaces it, reconnecting is no more than catching up.
  let reconnect = () => parts.catchUp();
  let disconnect = () => {};
  let alive = true;
  const saveFailed = (detail: { code: string; message: string }) => void failures.push(detail);
  const road = backend(clientId, storage.ready !== undefined);
  let isUp = !storage.ready;
  void storage.ready?.then((address) => (isUp = address !== ''));
  // A page that has ended sends nothing more, hears no answers and stores nothing, but what it has sent arrives.
  const web: StoreBackend = {
    ...road,
    load: async (question) => (isUp ? road.load(question) : null),
    save: async (save) => {
      if (!isUp) return { kind: 'unreachable' };
      // `alive` is asked twice: here so that an ended page sends nothing, and below so that it
      // doesn't hear the answer to a save already sent. It gets a promise that never settles, so
      // no code after its `await` runs.
      const outcome = alive ? await road.save(save) : null;
      return alive && outcome ? outcome : new Promise(() => {});
    },
    listen(hear) {
      reconnect = () => {
        server.pages.set(clientId, hear);
        hear('connected');
      };
      disconnect = () => {
        server.pages.delete(clientId);
        hear('disconnected');
      };
      reconnect();
    },
  };
  const files = phoneFiles(storage.disk, storage.lastCall);
  let hasFiles = !storage.filesAfter;
  setTimeout(() => (hasFiles = true), storage.filesAfter);
  const app: StoreBackend | undefined =
    storage.ready &&
    createPhoneBackend({
      server: web,
      ready: () => storage.ready!,
      files: () => (hasFiles ? files.plugin : null),
      // A function, because `parts` is made below and itself needs this backend.
      page: () => parts,
      saveFailed,
    });
  const parts: SyncedParts = new SyncedParts({
    clientId,
    backend: app ?? web,
    storage: {
      getItem: storage.getItem,
      // A killed page can still read, but what it writes is dropped. The next page on this storage
      // finds it as it was at the end.
      setItem: (key, value) => alive && storage.setItem(key, value),
      removeItem: (key) => alive && storage.removeItem(key),
      keys: storage.keys,
    },
    saveFailed,
  });
  const store = createStore(parts);
  // Not awaited, so the page is returned while its first load is under way. `openPage` advances
  // the clock until that has ended.
  void store.bootstrap();
  store.subscribeRemote((keys) => changes.push(keys));
  return {
    store,
    parts,
    saveNow: () => parts.saveNow(),
    holdWrites: () => parts.outbox.hold(),
    fillUp: () => parts.histories.fillUp(),
    failures,
    changes,
    files,
    backend: app ?? web,
    // The arrow looks the variable up when it is called and so finds the function that `listen`
    // has put there.
    reconnect: () => reconnect(),
    disconnect: () => disconnect(),
    catchUp: () => parts.catchUp(),
    /** Puts the tab or app into the background. */
    hide() {
      store._flush();
      parts.outbox.keepAll();
    },
    /** Ends the process, without any event in the page. */
    kill,
    /** Closes the tab. */
    close() {
      // Has to come before `kill`, after which the page can neither save nor store.
      parts.outbox.leave();
      kill();
    },
  };

  function kill() {
    // Timers of the page are not cleared. They go on firing, but meet this flag in `web` and in
    // the storage.
    alive = false;
    files.counted.calls = Infinity;
    server.pages.delete(clientId);
  }
}
