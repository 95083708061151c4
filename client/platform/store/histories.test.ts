/*
 * Plays pages against a fake server to check how the earlier messages of long conversations reach
 * a page: in how many requests, and without losing messages or bringing deleted ones back. Each
 * test puts conversations on the server, opens pages, lets them read, write or lose the
 * connection, and then compares the parts they have with the server's data or counts calls of the
 * backend. The clock moves by hand, so loads started with `void` get their answers while a test
 * advances it, mostly through `settle`. The last test does this with random steps: `live` plays
 * one life of three pages per seed and returns what went wrong.
 */
import { expect, test, vi } from 'vitest';
import { randomFrom } from '../../../test/random.ts';
import { browser, fakeServer, moveTimeByHand, openPage } from '../../../test/store-pages.ts';

/** `SEED=<number>` repeats a single life, `LIVES=3000` looks for rare losses. */
const FIRST = Number(process.env.SEED ?? 1);
/**
 * Without either variable the seeds 1 to 60 run. `SEED=7` runs just 7, and `SEED=7 LIVES=100` runs
 * 7 to 106.
 */
const LIVES = Number(process.env.LIVES ?? (process.env.SEED ? 1 : 60));

moveTimeByHand();

const TALKS = 'ostrel_open_conversations';
const LIST = `${TALKS}/long/messages`;
const settle = () => vi.advanceTimersByTimeAsync(20_000);

interface Message {
  id: string;
  text: string;
}

/**
 * The length matters, because loads are limited by characters: a text of 300 is half of what
 * `Histories` reckons for one message.
 */
const message = (id: string, length = 300): Message => ({ id, text: '茶'.repeat(length) });
const talk = (id: string, messages: readonly Message[]) => ({ id, messages });
const long = Array.from({ length: 60 }, (_, at) => message(`m${at}`));

test('who needs little of a history loads little, and rows that come into view together ask once', async () => {
  const talks = Array.from({ length: 50 }, (_, at) => talk(`t${at}`, long));
  const fake = fakeServer({ [TALKS]: JSON.stringify(talks) });
  const { parts, backend } = await openPage(fake, browser());
  const load = vi.spyOn(backend, 'load');
  const lists = [44, 45, 46, 47].map((at) => `${TALKS}/t${at}/messages`);
  expect(lists.map((list) => [parts.below(list).length, parts.isCut(list)])).toEqual(lists.map(() => [0, true]));
  void parts.loadHistory(lists[0]!);
  // The first list is asked for a second time here, but joins the request that already runs for
  // it. The other three need 2 messages each, which makes a limit of 2 × 600 = 1200 characters,
  // and equal limits share a request.
  for (const list of lists) void parts.loadHistory(list, 2);
  await settle();
  // Sixty texts of 300 characters are 18,000, so the whole first history fits into one piece of
  // 150,000. In the others, 1200 characters have room for 4 texts, more than the 2 asked for.
  expect(lists.map((list) => parts.below(list).length)).toEqual([60, 4, 4, 4]);
  expect(load).toHaveBeenCalledTimes(2);
});

test('an open page that had only a few messages fetches no histories when years of talks are imported elsewhere', async () => {
  const fake = fakeServer({ [TALKS]: JSON.stringify([talk('first', [message('a')])]) });
  fake.server.write({ data: { ostrel_theme: 'dark' } });
  const { parts, reconnect } = await openPage(fake, browser());
  const talks = Array.from({ length: 50 }, (_, at) => talk(`t${at}`, long));
  fake.server.restore({ [TALKS]: JSON.stringify(talks) });
  reconnect();
  await settle();
  const lists = [0, 49].map((at) => `${TALKS}/t${at}/messages`);
  expect(lists.map((list) => [parts.below(list).length, parts.isCut(list)])).toEqual([
    [2, true],
    [0, true],
  ]);
});

test('a page that has written into a history before it had the end finds what others have added', async () => {
  const talks = [...Array.from({ length: 40 }, (_, at) => talk(`t${at}`, [])), talk('long', long)];
  const fake = fakeServer({ [TALKS]: JSON.stringify(talks) });
  const [page, other] = [await openPage(fake, browser()), await openPage(fake, browser())];
  const ends = () =>
    page.parts
      .below(LIST)
      .slice(-2)
      .map((part) => part.slice(LIST.length + 1));
  // Appends to what `other` has of the list, then waits until the change has gone round.
  async function add(...ids: string[]) {
    other.parts.write(LIST, [...JSON.parse(other.parts.read(LIST)!), ...ids.map((id) => message(id))]);
    await settle();
  }
  // This list holds just the page's own two messages and none of the sixty on the server, which
  // must not count as deleted.
  page.parts.write(LIST, [message('own1'), message('own2')]);
  void other.parts.loadHistory(LIST);
  await settle();
  await add('a', 'b');
  expect(ends()).toEqual(['a', 'b']);

  page.disconnect();
  await add('c', 'd');
  fake.server.restore(fake.server.data as Record<string, string>);
  page.reconnect();
  await settle();
  expect(ends()).toEqual(['c', 'd']);
});

test.each([
  ['in small pieces, so that nobody waits long', false, 7],
  ['in large ones when the user waits for many', true, 2],
])('a long history comes %s', async (_, isHurried, pieces) => {
  // The texts alone are 3000 × 300 = 900,000 characters: six times a piece of 150,000, but only
  // one and a half times one of 600,000.
  const years = Array.from({ length: 3000 }, (_message, at) => message(`m${at}`));
  const { parts, backend } = await openPage(fakeServer({ [TALKS]: JSON.stringify([talk('long', years)]) }), browser());
  const load = vi.spyOn(backend, 'load');
  // Has to come before the load, since the size of a piece is fixed when it is asked for.
  if (isHurried) parts.hurryHistory(LIST);
  void parts.loadHistory(LIST);
  await settle();
  expect([parts.below(LIST).length, load.mock.calls.length]).toEqual([3000, pieces]);
});

test('a plug-in that reads all histories has the page stand still for few requests, and for one without a server', async () => {
  const talks = Array.from({ length: 200 }, (_, at) => talk(`t${at}`, long));
  const fake = fakeServer({ [TALKS]: JSON.stringify(talks) });
  const { parts, backend } = await openPage(fake, browser());
  const load = vi.spyOn(backend, 'loadNow');
  // Reads everything without an `await`. The number of histories per request grows only within one
  // task and falls back to 1 in the next.
  const readAll = () =>
    talks.map(({ id }) => {
      parts.loadHistoryNow(`${TALKS}/${id}/messages`);
      return parts.below(`${TALKS}/${id}/messages`).length;
    });
  fake.server.up = false;
  readAll();
  // The first failure sets that number to 0, so the other 199 reads of this task return without
  // asking.
  expect(load).toHaveBeenCalledTimes(1);
  fake.server.up = true;
  await settle();
  expect(readAll()).toEqual(talks.map(() => 60));
  // The number grows by half each time and is rounded down: 1, 1, 2, 3, 5, 7, 11, 17, 25, 38, then
  // 40 at most. Twelve requests bring 190 histories, the thirteenth the rest of the 200. The
  // failed call from above counts too, which makes 14.
  expect(load.mock.calls.length).toBeLessThan(15);
});

test('a plug-in finds the picture of an old message whose change was held back without it', async () => {
  const imageDataUrl = `data:image/png;base64,${'A'.repeat(2000)}`;
  const messages = long.map((each) => (each.id === 'm20' ? { ...each, imageDataUrl } : each));
  const fake = fakeServer({ [TALKS]: JSON.stringify([talk('long', messages)]) });
  const storage = browser();
  const page = await openPage(fake, storage);
  void page.parts.loadHistory(LIST);
  await settle();
  fake.server.up = false;
  const part = `${LIST}/m20`;
  // Changes one character within the JSON text of the part, so that it stays readable.
  page.parts.writePatch({ [part]: page.parts.copy.parts.get(part)!.replace('茶', '酒') }, TALKS);
  await settle();
  page.kill();
  fake.server.up = true;
  // Opens on the same `storage`, where the killed page has left its unsent change.
  const { store } = await openPage(fake, storage);
  const [{ messages: found }] = JSON.parse(store.getItem(TALKS)!);
  expect(found[20]).toEqual({ ...messages[20], text: messages[20]!.text.replace('茶', '酒') });
});

test.each(['with', 'without'])('after damage, a picture comes back though a page %s it is the first', async (first) => {
  const imageDataUrl = `data:image/png;base64,${'A'.repeat(2000)}`;
  const stored = (...messages: object[]) => ({ [TALKS]: JSON.stringify([{ id: 'long', messages }]) });
  const before = { id: 'before' };
  const fake = fakeServer({ ...stored(before), ostrel_open_current_conv: 'long' });
  const sender = await openPage(fake, browser());
  const all = stored(before, { id: 'sent', imageDataUrl });
  sender.store.setItem(TALKS, all[TALKS]);
  await settle();
  const pages = [sender, await openPage(fake, browser())];
  for (const page of pages) page.disconnect();
  fake.server.restore(stored(before), 1);
  // Each page finishes its exchange before the next one reconnects, so the order decides who meets
  // the damaged data first: the page that wrote the picture, or the one opened later.
  for (const page of first === 'with' ? pages : pages.toReversed()) {
    page.reconnect();
    await settle();
  }
  expect(fake.server.data[TALKS]).toBe(all[TALKS]);
});

/** Lets pages look at parts of a history while all of it changes, and tells what any of them lacks or has too much. */
async function live(seed: number): Promise<string[]> {
  // Every choice draws from this one sequence. An additional draw anywhere changes what all seeds
  // do, and a noted seed no longer repeats its life.
  const random = randomFrom(seed);
  const chance = (share: number) => random() < share;
  const oneOf = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)]!;
  const fake = fakeServer({ [TALKS]: JSON.stringify([talk('long', long)]) });
  const { server } = fake;
  const pages = [await openPage(fake, browser()), await openPage(fake, browser()), await openPage(fake, browser())];
  // The ids that should exist in the end, kept up to date with each addition and deletion below.
  const said = new Set(long.map(({ id }) => id));
  const arrivals = pages.map(({ parts }) => {
    /** What a screen has of the history: it hears of all that comes. */
    const shown = new Set(parts.below(LIST));
    parts.historiesArrived.add((news) => {
      for (const part of news.get(LIST)?.earlier ?? []) shown.add(part);
    });
    parts.changed.add((changed) => {
      for (const part of changed) shown.add(part);
    });
    return shown;
  });
  let count = 0;

  for (let step = 0; step < 25; step++) {
    for (const [at, { parts, reconnect, disconnect }] of pages.entries()) {
      await vi.advanceTimersByTimeAsync(1);
      // Asks for 1, 3 or 10 messages more than the page has, and doesn't wait, so that the writes
      // below overlap with the load.
      if (chance(0.3)) void parts.loadHistory(LIST, parts.below(LIST).length + oneOf([1, 3, 10]));
      if (chance(0.03)) void parts.loadHistory(LIST);
      if (chance(0.02)) parts.loadHistoryNow(LIST);
      if (chance(0.1)) reconnect();
      if (chance(0.05)) disconnect();
      const here: Message[] = JSON.parse(parts.read(LIST) ?? '[]');
      // Of two who change the same message, the later wins, also over a deletion.
      const own = here.filter(({ id }) => Number(id.replace(/\D/g, '')) % 3 === at);
      if (chance(0.25)) {
        // `count` stays a multiple of 3, so the remainder of the number is the page that owns the
        // message: for page 1 and a count of 6, the id becomes `new10`, and 10 % 3 is 1.
        const added = message(`new${(count += 3) + at}`);
        said.add(added.id);
        here.push(added);
      } else if (own.length > 0 && chance(0.5)) {
        // Half of the time it is the earliest of its own messages that the page has, close to
        // where its part of the history begins.
        const gone = chance(0.5) ? own[0]! : oneOf(own);
        said.delete(gone.id);
        here.splice(here.indexOf(gone), 1);
      } else {
        for (const each of own.slice(-1)) each.text = `${(count += 3)}`;
      }
      parts.write(LIST, here);
    }
    if (chance(0.1)) server.up = !server.up;
    // Somebody has put a copy of the data directory in its place, and all pages load everything.
    if (chance(0.05) && server.up && pages.every(({ parts }) => !parts.outbox.hasChanges())) {
      // The data is the server's own, and no page holds unsent changes now, so `said` remains
      // right.
      server.restore(server.data as Record<string, string>);
      for (const { reconnect } of pages) reconnect();
    }
    if (chance(0.2)) server.latency = oneOf([5, 100, 1000]);
    await vi.advanceTimersByTimeAsync(oneOf([1, 10, 100, 3000]));
  }
  Object.assign(server, { up: true, latency: 5 });
  for (const _time of [1, 2]) {
    for (const { reconnect } of pages) reconnect();
    await settle();
  }

  const stored: Message[] = JSON.parse(server.data[TALKS]!)[0].messages;
  // Looks both ways: an id in `said` that the server lacks is gone, and one on the server that was
  // deleted is back.
  const losses = [...new Set([...said, ...stored.map(({ id }) => id)])]
    .filter((id) => said.has(id) !== stored.some((each) => each.id === id))
    .map((id) => `${id} ${said.has(id) ? 'is gone' : 'is back'}`);
  for (const [at, { parts }] of pages.entries()) {
    const compare = (when: string) => {
      const here: Message[] = JSON.parse(parts.read(LIST)!);
      // A page with n messages must have the last n of the server. None needs its own case,
      // because `slice(-0)` returns the whole list.
      const theirs = here.length > 0 ? stored.slice(-here.length) : [];
      if (JSON.stringify(here) !== JSON.stringify(theirs)) losses.push(`page ${at} differs ${when}`);
      // Checks the original messages only; ids with `new` are left out.
      const unheard = parts.below(LIST).filter((part) => !arrivals[at]!.has(part) && !part.includes('new'));
      if (unheard.length > 0) losses.push(`page ${at} wasn’t told of ${unheard.join()}`);
    };
    compare('at its end');
    void parts.loadHistory(LIST);
    await settle();
    compare('as a whole');
    // `compare` accepts any gapless end, even a short one, so the number is checked as well.
    if (parts.below(LIST).length !== stored.length) losses.push(`page ${at} lacks messages`);
  }
  // Many lives run within one test, and timers left by these pages would go off in the next one.
  vi.clearAllTimers();
  return losses;
}

test(
  'whatever happens to a history of which pages have only the ends, each has them without a gap',
  { timeout: 3_600_000 },
  async () => {
    // The keys read `SEED=<number>`, just what has to be set to repeat a life that failed.
    const losses: Record<string, string[]> = {};
    for (let seed = FIRST; seed < FIRST + LIVES; seed++) {
      const lost = await live(seed);
      if (lost.length > 0) losses[`SEED=${seed}`] = lost;
    }
    expect(losses).toEqual({});
  },
);
