/*
 * Runs the page's memory module against the server's real memory core, kept in an SQLite database
 * in RAM, with `answer` standing in for fetch. Each `openPage` loads modules of its own, while all
 * pages share one `server` and one local storage, as tabs do. Tests switch the flags of `server`,
 * change promises that are single letters, and compare what the server, the pages and local
 * storage hold. The flags act on the next request, so they must be set before the page is opened
 * or saves.
 */
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type DiaryEntry, emptyMemoryCore, type MemoryCore, memoryCoreEntryId } from '../../common/memory.ts';
import type { MemoryCoreWrite } from '../../common/protocol/memory.ts';
import { migrate } from '../../server/database.ts';
import { openCore } from '../../server/memory/core.ts';

/** Pending while the page imports a backup: saves wait for it. */
let mayWrite = Promise.resolve();
vi.mock('../platform/store/index.ts', async () => ({
  ...(await import('../../test/memory-store.ts')),
  // Reads the variable on each call, since a test replaces the promise after the module has been
  // loaded.
  mayWrite: () => mayWrite,
}));

/** The server's memory, behind a road that can be down or lose its answers. */
const server = {
  core: openCore(migrate(new DatabaseSync(':memory:'))),
  damage: 0,
  isUp: true,
  losesAnswers: false,
  /** It is asked first whether it has a memory, and is too slow to say so. */
  wakesUp: false,
  /** What happens while the next request is on its way back. */
  meanwhile: () => {},
  writes: 0,
};

/**
 * The order matters: a write is applied, the reply is put together, then `meanwhile` runs, and
 * only then may the answer get lost. So a lost answer means a change that has arrived, whereas
 * with `isUp` false nothing reaches the core.
 */
async function answer(url: string, init: RequestInit = {}) {
  if (!server.isUp || (server.wakesUp && url.endsWith('/status'))) throw new TypeError('fetch failed');
  let status = 200;
  if (init.method === 'POST') {
    server.writes += 1;
    try {
      server.core.write(JSON.parse(init.body as string) as MemoryCoreWrite);
    } catch {
      // A refused write still gets the full reply, with the core as it stands.
      status = 409;
    }
  }
  // Tells whether the save named in the address has arrived, by which a page can do without
  // repeating it. The base only lets relative addresses be parsed.
  const isSaved = server.core.hasSave(new URL(url, 'http://page').searchParams.get('save') ?? '');
  const { core, damage } = server;
  const reply = { ok: status === 200, core: core.read(), rev: core.revision(), damage, isSaved };
  // Turned into text now, so that what `meanwhile` writes can't slip into this reply.
  const text = JSON.stringify(url.endsWith('/status') ? { ok: true } : reply);
  const { meanwhile } = server;
  // Taken away before it runs: it may start a save, whose own request would otherwise run it
  // again.
  if (!url.endsWith('/status')) server.meanwhile = () => {};
  // Without this turn, `meanwhile` would run inside the call of fetch, before the page has the
  // promise of its answer.
  await Promise.resolve();
  if (!url.endsWith('/status')) meanwhile();
  if (server.losesAnswers) throw new TypeError('fetch failed');
  return new Response(text, { status });
}

/** A page with modules of its own, which has read the memory. */
async function openPage() {
  vi.resetModules();
  const core = await import('./core.ts');
  // Imported after the same reset as `core.ts`, so this is the very state which that module works
  // on.
  const { state } = await import('../state/app-state.ts');
  await core.recoverStagedMemoryCore();
  return {
    ...core,
    // A getter, so that tests see the present object even after a refresh has put another in its
    // place.
    get memory() {
      return state.memoryCore;
    },
    /** The promises as the user sees them. */
    get promises() {
      return state.memoryCore.promise.join('');
    },
    promise(letters: string) {
      // The whole list is replaced, so a letter left out is a deletion: after 'abc', 'bcd' deletes
      // a and adds d.
      state.memoryCore.promise = [...letters];
      return core.saveMemoryCore();
    },
  };
}

/** Changes the server's copy, as another page or damage would. */
const changeThere = (added: string, dropped = '') =>
  server.core.write({
    core: { ...emptyMemoryCore(), promise: [...added] },
    dropIds: [...dropped].map((letter) => memoryCoreEntryId('promise', letter)),
  });

const onServer = () => server.core.read().promise.join('');
/**
 * The date is the same for each entry; what tells entries apart is the conversation.
 */
const day = (conversationId: string, content = conversationId): DiaryEntry => ({
  date: '2026年8月1日',
  content,
  essences: [],
  conversationId,
  conversationTitle: '',
  timestamp: '',
});

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('fetch', answer);
  localStorage.clear();
  mayWrite = Promise.resolve();
  // Fills the existing object instead of making another, as `answer` and the helpers hold on to
  // it. The new database keeps tests apart.
  Object.assign(server, {
    core: openCore(migrate(new DatabaseSync(':memory:'))),
    damage: 0,
    isUp: true,
    losesAnswers: false,
    wakesUp: false,
    meanwhile() {},
    writes: 0,
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('a server that is slow at the start is asked for the memory all the same, and given the changes', async () => {
  changeThere('a');
  // Only the question for the status fails; the memory itself can be read and written.
  server.wakesUp = true;
  const page = await openPage();
  expect(page.promises).toBe('a');
  await page.promise('ab');
  expect(onServer()).toBe('ab');
});

test('two pages change the memory without losing anything of each other', async () => {
  const [one, other] = [await openPage(), await openPage()];
  await one.promise('ab');
  // The other page hasn't heard of the first one's change yet.
  await other.promise('x');
  // The other page began with an empty list, so its 'x' is one addition and not the deletion of a
  // and b.
  expect([onServer(), other.promises]).toEqual(['abx', 'abx']);
  await one.refreshMemoryCore();
  // By now this page has read x and knows a, so leaving out a is a deletion and x stays.
  await one.promise('bx');
  await other.refreshMemoryCore();
  expect([onServer(), one.promises, other.promises]).toEqual(['bx', 'bx', 'bx']);
});

test('what changes while a save or a refresh is under way stays changed', async () => {
  const page = await openPage();
  // The answer to 'ab' finds a page that already says 'bc'. Taken as it is, it would bring back a
  // and lose c.
  server.meanwhile = () => void page.promise('bc');
  await page.promise('ab');
  server.meanwhile = () => void page.promise('c');
  await page.refreshMemoryCore();
  // The save started by `meanwhile` isn't awaited there; this call lets it settle before the
  // comparison.
  await page.saveMemoryCore();
  expect([onServer(), page.promises]).toEqual(['c', 'c']);
});

test('nothing is saved while the page imports a backup, not even by a refresh', async () => {
  const page = await openPage();
  const imported = Promise.withResolvers<void>();
  mayWrite = imported.promise;
  server.meanwhile = () => void page.promise('a');
  const refreshed = page.refreshMemoryCore();
  // Time enough for a save that doesn't wait for the import to reach `answer` and be counted.
  await new Promise((later) => setTimeout(later, 20));
  expect(server.writes).toBe(0);
  imported.resolve();
  await refreshed;
  expect(onServer()).toBe('a');
});

test('what was changed and deleted while the server was away survives a reload, and only then leaves local storage', async () => {
  const first = await openPage();
  await first.promise('abc');
  server.isUp = false;
  // Against the 'abc' that the server has, this deletes a and adds d. Both must outlast the page
  // in local storage.
  await first.promise('bcd');
  // Writes to the core directly, which works even while `isUp` is false and isn't counted in
  // `writes`.
  changeThere('e');

  const offline = await openPage();
  expect(offline.promises).toBe('bcd');
  server.isUp = true;
  const second = await openPage();
  // The server had 'abce'; without a and with d at the end, that makes 'bced'. The staged copy
  // goes only after this has arrived.
  expect([onServer(), second.promises, localStorage.length]).toEqual(['bced', 'bced', 0]);
});

test('the user learns of what neither the server nor the browser can keep', async () => {
  const page = await openPage();
  // Imported without another reset, so that the spy below sits on the `Store` which the page uses.
  const { saveFailed, Store } = await import('../platform/store/index.ts');
  const told = vi.fn();
  saveFailed.add(told);
  vi.spyOn(Store.rawStage, 'set').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  await page.promise('a');
  // A full storage alone is no reason to alarm the user, as the server has the change.
  expect([onServer(), told.mock.calls.length]).toEqual(['a', 0]);
  server.isUp = false;
  await page.promise('ab');
  expect(told).toHaveBeenCalledOnce();
});

test('a copy that could not be replaced in a full storage is not taken for the last one', async () => {
  const page = await openPage();
  server.isUp = false;
  await page.promise('ab');
  const { Store } = await import('../platform/store/index.ts');
  const full = vi.spyOn(Store.rawStage, 'set').mockImplementation(() => {
    throw new Error('full');
  });
  // Deletes b again, but this can't be staged. The copy staged before still had b, and the refresh
  // must go by the page instead.
  await page.promise('a');
  server.isUp = true;
  await page.refreshMemoryCore();
  full.mockRestore();
  expect([onServer(), localStorage.length]).toEqual(['a', 0]);
});

test('a save whose answer was lost is repeated without harm', async () => {
  const page = await openPage();
  server.losesAnswers = true;
  await page.promise('ab');
  server.losesAnswers = false;
  expect([onServer(), localStorage.length]).toEqual(['ab', 1]);
  const next = await openPage();
  // The single write is the first page's. The new page learns from `isSaved` that the staged save
  // has arrived, and drops the copy without sending it.
  expect([onServer(), next.promises, localStorage.length, server.writes]).toEqual(['ab', 'ab', 0, 1]);
});

test('what arrived without an answer and was deleted elsewhere since stays deleted', async () => {
  const page = await openPage();
  await page.promise('a');
  server.losesAnswers = true;
  await page.promise('abc');
  server.losesAnswers = false;
  // The server goes from 'abc' to 'acd'. The staged copy still lists b as added, and sending it
  // anew would undo this deletion.
  changeThere('d', 'b');
  const next = await openPage();
  expect([onServer(), next.promises, localStorage.length]).toEqual(['acd', 'acd', 0]);

  // The same page, which hasn't heard of its change's arrival either.
  await page.refreshMemoryCore();
  server.losesAnswers = true;
  await page.promise('acde');
  // The page was never told that e has arrived, yet must pass on its deletion, or the next refresh
  // would bring e back.
  await page.promise('acd');
  server.losesAnswers = false;
  await page.refreshMemoryCore();
  expect([onServer(), page.promises]).toEqual(['acd', 'acd']);
});

test('two tabs that are closed before the server is back lose nothing of each other', async () => {
  changeThere('abc');
  const [one, other] = [await openPage(), await openPage()];
  server.isUp = false;
  await one.promise('bcd');
  // One tab deletes a and adds d, the other deletes c and adds e. Neither staged copy may replace
  // the other: together they turn 'abc' into b, d and e.
  await other.promise('abe');
  server.isUp = true;
  await openPage();
  // Sorted, because the order of the letters isn't what this test is about.
  expect([...onServer()].toSorted().join('')).toBe('bde');
});

test('whatever two tabs do while answers get lost, nothing disappears and nothing deleted comes back', async () => {
  // A seeded generator (Lehmer) gives the same steps in each run.
  let seed = 1;
  // The product stays below 2^53, so it is exact. The first call makes the seed 48,271, which is
  // odd, so the second page takes the first step.
  const random = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count;
  const pages = [await openPage(), await openPage()];
  const [added, deleted] = [new Set<string>(), new Set<string>()];
  for (let step = 0; step < 300; step++) {
    const page = pages[random(2)]!;
    // In an empty list, index 0 gives undefined, and there is nothing to delete.
    const letter = page.promises[random(page.promises.length || 1)];
    // Of eight values, 0 to 2 add, 3 and 4 delete, 5 and 6 toggle the server and the loss of
    // answers, and 7 refreshes. A deletion without a letter becomes a refresh.
    const action = random(8);
    if (action < 3) {
      // Each step has a character of its own, so a deleted one can't reappear by being added
      // again. Each is one UTF-16 unit, which the indexing above relies on.
      const next = String.fromCharCode(0x4e00 + step);
      added.add(next);
      // Not awaited, so that saves overlap with each other and with the steps that follow.
      void page.promise(page.promises + next);
    } else if (action < 5 && letter) {
      deleted.add(letter);
      void page.promise(page.promises.replace(letter, ''));
    } else if (action === 5) server.isUp = !server.isUp;
    else if (action === 6) server.losesAnswers = !server.losesAnswers;
    else await page.refreshMemoryCore();
  }
  Object.assign(server, { isUp: true, losesAnswers: false });
  // Two rounds, since the page that refreshes first can't yet know what the other one sends after
  // it.
  for (const page of [...pages, ...pages]) await page.refreshMemoryCore();
  // A letter that either page has deleted must be gone everywhere, whichever page added it.
  const kept = [...added].filter((letter) => !deleted.has(letter)).toSorted();
  expect([onServer(), ...pages.map(({ promises }) => promises)].map((text) => [...text].toSorted())).toEqual([
    kept,
    kept,
    kept,
  ]);
});

test('what belongs to no list is saved, merged and staged like an entry', async () => {
  const leaveOut = (page: Awaited<ReturnType<typeof openPage>>, text: string) => {
    page.memory.leftOut = { [text]: 1 };
    return page.saveMemoryCore();
  };
  const page = await openPage();
  await leaveOut(page, 'a');
  expect(server.core.read().leftOut).toEqual({ a: 1 });
  // Another page has written meanwhile.
  changeThere('x');
  // Replaces the whole object, so it adds b and deletes a at once, while the x that has come in
  // between must stay.
  await leaveOut(page, 'b');
  expect(server.core.read().leftOut).toEqual({ b: 1 });
  server.isUp = false;
  await leaveOut(page, 'c');
  server.isUp = true;
  expect((await openPage()).memory.leftOut).toEqual({ c: 1 });
  expect([server.core.read().leftOut, onServer()]).toEqual([{ c: 1 }, 'x']);
});

test('what two pages, or one without the server, have noted of the same day is joined once', async () => {
  const note = (page: Awaited<ReturnType<typeof openPage>>, content: string) => {
    // Keeps those fields of the page's entry that `day` doesn't set. In an empty diary there is
    // nothing to spread, and a new entry arises.
    page.memory.diary = [{ ...page.memory.diary[0], ...day('a', content) }];
    return page.saveMemoryCore();
  };
  const told = ({ memory }: { memory: MemoryCore }) => memory.diary.map(({ content }) => content);
  const [one, other] = [await openPage(), await openPage()];
  // A page mustn't take the answer to its own save for somebody else's change.
  server.meanwhile = () => void note(one, '早上看海');
  // The answer brings this longer text when the page already has the shorter one. Joining the two
  // would tell of the same morning twice.
  await note(one, '早上去看海，风很大');
  await one.refreshMemoryCore();
  expect(told(one)).toEqual(['早上看海']);

  // This page has never seen the morning's note. As conversation and date are the same, its text
  // is joined to that note instead of replacing it.
  await note(other, '晚上看星星');
  await one.refreshMemoryCore();
  expect([told(one), told(other)]).toEqual([['早上看海；晚上看星星'], ['早上看海；晚上看星星']]);

  server.isUp = false;
  const offline = await openPage();
  // Nothing was staged and the server is down, so this page writes its note without knowing of the
  // others.
  expect(told(offline)).toEqual([]);
  await note(offline, '半夜下雨了');
  server.isUp = true;
  const next = await openPage();
  // One page refreshes twice, to show that a text which is already joined isn't added again.
  for (const page of [next, one, other, next]) await page.refreshMemoryCore();
  const all = ['半夜下雨了；早上看海；晚上看星星'];
  expect([told(next), told(one), told(other), told({ memory: server.core.read() })]).toEqual([all, all, all, all]);
});

test('a copy that an older version has staged is still taken', async () => {
  changeThere('a');
  // It has a single list and nothing of what the server had at the time. So b is an addition, and
  // the lack of a isn't taken for a deletion.
  localStorage.setItem('ostrel_memory_stage', JSON.stringify({ at: 1, core: { promise: ['b'] } }));
  expect((await openPage()).promises).toBe('ab');
  expect([onServer(), localStorage.length]).toEqual(['ab', 0]);
});

test('what damage has cost the server, an open page gives back', async () => {
  const page = await openPage();
  await page.promise('abc');
  changeThere('d', 'b');
  // The page has read the memory at damage 0. The higher count makes the missing b a loss to be
  // made good; without it, b would count as deleted elsewhere. The d stays in either case.
  server.damage = 1;
  await page.refreshMemoryCore();
  expect([onServer(), page.promises]).toEqual(['abcd', 'abcd']);
});

test('a new database does not empty the page, an emptied memory does', async () => {
  const page = await openPage();
  await page.promise('a');
  const { core } = server;
  // This core is empty because it is new, not because anybody deleted a, so the page keeps a and
  // gives it back.
  server.core = openCore(migrate(new DatabaseSync(':memory:')));
  expect(await page.refreshMemoryCore()).toBe(false);
  expect([page.promises, onServer()]).toEqual(['a', 'a']);

  // In the core that the page knew, a is dropped by an ordinary write, and the page has to follow.
  server.core = core;
  changeThere('', 'a');
  await page.refreshMemoryCore();
  expect(page.promises).toBe('');
});

test('the diary of a deleted conversation goes, also when the memory was not here yet', async () => {
  server.core.write({ core: { ...server.core.read(), diary: [day('a'), day('b')] }, dropIds: [] });
  // `openPage` isn't used here, because it would read the memory first. The fresh module has to
  // fetch it before it can tell which entries to drop.
  vi.resetModules();
  const { forgetConversations } = await import('./core.ts');
  await forgetConversations(new Set(['a']));
  expect(server.core.read().diary.map(({ conversationId }) => conversationId)).toEqual(['b']);
  // Counts only what came by fetch: the write that set up the diary went to the core directly.
  expect(server.writes).toBe(1);
});
