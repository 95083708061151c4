/*
 * Runs pages of the store against a fake phone and a fake server, and checks what survives when
 * either goes away. The phone's disk map and the server outlive a page, so a test typically fills
 * them with one page, kills it, alters the server or the disk, and opens the next page on the same
 * phone. Time is faked: nothing that waits for a timer goes on until a test moves the clock. What
 * a page shows is then compared with the server's data, or with what the phone alone can know.
 */
import { Buffer } from 'node:buffer';
import { expect, test, vi } from 'vitest';
import {
  browser,
  fakeServer,
  openPage,
  openPageNow,
  type Page,
  phone,
  moveTimeByHand,
} from '../../../test/store-pages.ts';

// Comes before the tests because Vitest can advance timers only once they are faked.
moveTimeByHand();

const THEME = 'ostrel_theme';
const TALKS = 'ostrel_open_conversations';
const KEYS = 'didevurude_open_api_secrets';
const SETTINGS = 'ostrel_open_settings';
const PICTURE = `data:image/png;base64,${'A'.repeat(2000)}`;
/**
 * Each id in `said` becomes a message with nothing else in it: talk('a', '1', '2') gives { id:
 * 'a', messages: [{ id: '1' }, { id: '2' }] }. Tests compare the JSON text, so the order of keys
 * and messages counts.
 */
const talk = (id: string, ...said: string[]) => ({ id, messages: said.map((id) => ({ id })) });
/**
 * Half a minute of fake time, longer than the latest server start used here (12 seconds), so a
 * page that was still waiting has met its server afterwards.
 */
const settle = () => vi.advanceTimersByTimeAsync(30_000);
/**
 * Already resolved rather than pending, so code that awaits it goes on and doesn't hang.
 */
const NEVER = Promise.resolve('');
/**
 * The third argument of setTimeout is handed to `up`, so the promise resolves with the address.
 * The clock starts when late() is called, not when a page first awaits the result.
 */
const late = (ms: number) => new Promise<string>((up) => setTimeout(up, ms, 'http://127.0.0.1'));

/** All that the page has once the earlier messages have come, too. */
async function allOf(page: Page) {
  // Not awaited, since the work may need the clock to move, and that happens only in the next
  // line. Awaiting it here could hang the test.
  void page.fillUp();
  await vi.advanceTimersByTimeAsync(500);
  return page.store.snapshot();
}

type Phone = ReturnType<typeof phone>;
/** The same phone at the next start of the app. */
const restarted = (app: Phone, ready: Promise<string> = phone().ready): Phone => ({
  ...app,
  lastCall: Infinity,
  ready,
});
/**
 * Bypasses the store and replaces the whole file, so a test can plant or damage what the next page
 * will read. The name is relative to DATA/, which is added here.
 */
const write = ({ disk }: Phone, name: string, text: string) => disk.set(`DATA/${name}`, Buffer.from(text));
/**
 * Joins the contents of all files, without their names, so one check can show that a text is
 * nowhere on the disk. Entries without bytes count as empty.
 */
const read = ({ disk }: Phone) => [...disk].map(([, bytes]) => (bytes ? Buffer.from(bytes).toString() : '')).join('\n');

/** A phone whose app has run before, with these data. */
async function usedPhone(data: Record<string, string>) {
  // The data start on the server and reach the disk through a real page: it loads, fetches the
  // earlier messages too, and gets time to write its files. It is then killed, not closed. Callers
  // pass the phone through restarted(), which gives the next page a server start of its own.
  const fake = fakeServer(data);
  const app = phone();
  const page = await openPage(fake, app);
  void page.fillUp();
  await settle();
  page.kill();
  return { fake, app };
}

test('the last talks show before the server is there, which then has its say', async () => {
  const { fake, app } = await usedPhone({ [THEME]: 'light', [TALKS]: JSON.stringify([talk('a', '1', '2', '3')]) });
  // Taken before the write below, so this is the state that the phone knows and the server has
  // since left.
  const shown = fake.server.data;
  // A null removes the key, so the theme is missing from the server's data at the end.
  fake.server.write({ data: { ostrel_rd_bubble: 'square', [THEME]: null } });
  const page = openPageNow(fake, restarted(app, late(9000)));
  // A plug-in that reads at once gets what is there, and ends nothing.
  expect(page.store.getItem(TALKS)).toBeNull();
  await vi.advanceTimersByTimeAsync(1500);
  // Of the three messages only the last two are in the first view. Message 1 follows when allOf()
  // asks for the rest, still without the server.
  expect(page.store.snapshot()).toEqual({ [THEME]: 'light', [TALKS]: JSON.stringify([talk('a', '2', '3')]) });
  expect(await allOf(page)).toEqual(shown);
  // About 2 seconds have passed and the server needs 9, so this change is made on cached data and
  // has to outlast the merge with what the server brings.
  page.store.setItem(TALKS, JSON.stringify([talk('a', '1', '2', '3', 'written meanwhile')]));
  await settle();
  expect(page.store.snapshot()).toEqual(fake.server.data);
  expect(fake.server.data).toEqual({
    ostrel_rd_bubble: 'square',
    [TALKS]: JSON.stringify([talk('a', '1', '2', '3', 'written meanwhile')]),
  });
  expect(page.changes).toContainEqual(expect.arrayContaining([THEME, 'ostrel_rd_bubble']));
  expect(page.failures).toEqual([]);
});

// The two rows are a missed change and a missed deletion. Neither may win over the user's later
// choice.
test.each(['dark', null])(
  'what the user changes on a page from the cache is newer than what that missed: %s',
  async (missed) => {
    const { fake, app } = await usedPhone({ [THEME]: 'light' });
    // The app was ended before it had noted its last save.
    fake.server.write({ data: { [THEME]: missed } });
    const page = openPageNow(fake, restarted(app, late(9000)));
    await vi.advanceTimersByTimeAsync(2000);
    page.store.setItem(THEME, 'system');
    await settle();
    expect([fake.server.data, page.store.snapshot()]).toEqual([{ [THEME]: 'system' }, { [THEME]: 'system' }]);
  },
);

test('an answer that a save has overtaken changes nothing in the cache', async () => {
  const { fake, app } = await usedPhone({ [THEME]: 'light' });
  const page = await openPage(fake, restarted(app));
  page.store.setItem(THEME, 'dark');
  page.store._flush();
  await vi.advanceTimersByTimeAsync(7);
  // The server has the save, and the page hasn't heard of it.
  fake.server.latency = 1000;
  page.reconnect();
  // Moving the clock by 0 lets the request start while the latency is 1000. Its answer, which
  // knows 'dark' at most, is then still under way when 'system' is saved with the short latency
  // set next.
  await vi.advanceTimersByTimeAsync(0);
  fake.server.latency = 5;
  await vi.advanceTimersByTimeAsync(10);
  page.store.setItem(THEME, 'system');
  page.store._flush();
  await settle();
  page.kill();
  // With NEVER there is no server to correct the page, so 'system' must come from the phone
  // itself.
  const next = await openPage(fake, restarted(app, NEVER));
  expect(next.store.getItem(THEME)).toBe('system');
});

test('a message that waits for a slow server shows at last, also when the cache lacks its talk', async () => {
  const { fake, app } = await usedPhone({ [THEME]: 'light' });
  // Nothing of this reaches the cache, as on a full disk.
  const begun = await openPage(fake, { ...restarted(app), disk: new Map() });
  begun.store.setItem(TALKS, JSON.stringify([talk('a', '1')]));
  await settle();
  begun.store.setItem(TALKS, JSON.stringify([talk('a', '1', '2')]));
  // The server may take the save, but the page gets no answer, so for the page the second message
  // is still unconfirmed when it is killed.
  fake.server.losesAnswers = true;
  begun.hide();
  await vi.advanceTimersByTimeAsync(100);
  begun.kill();
  Object.assign(fake.server, { losesAnswers: false, latency: 1000 });
  const page = await openPage(fake, restarted(app));
  await settle();
  page.kill();
  // The first page was online, the second has just what the first left on the phone. A killed
  // page's store can still be read.
  for (const each of [page, await openPage(fake, restarted(app, NEVER))])
    expect(each.store.getItem(TALKS)).toBe(JSON.stringify([talk('a', '1', '2')]));
});

test('with the server there in time, the page starts from what is new, and writes no new file', async () => {
  const { fake, app } = await usedPhone({
    [TALKS]: JSON.stringify([talk('a', '1', '2', '3', '4', '5'), talk('b', '6', '7', '8')]),
    [KEYS]: '{"apiKey":"k"}',
  });
  // Keeps the very object, and toBe compares identity, so even a rewrite with equal bytes would
  // fail the check at the end.
  const file = app.disk.get('DATA/store-cache/start.json');
  // With `parts`, a key is a path into a value: message 1 of talk 'a' is deleted and message 2
  // edited, while the rest of the talk stays untouched.
  const changes = { [`${TALKS}/a/messages/1`]: null, [`${TALKS}/a/messages/2`]: '1 {"id":"2","text":"edited"}' };
  fake.server.write({ parts: true, data: { ...changes, [THEME]: 'dark' } });
  const page = await openPage(fake, restarted(app, late(1000)));
  expect(page.store.snapshot()).toMatchObject({ [THEME]: 'dark', [KEYS]: '{"apiKey":"k"}' });
  // The earlier messages come from the phone if the server is gone again.
  fake.server.up = false;
  expect(await allOf(page)).toEqual(fake.server.data);
  fake.server.up = true;
  await settle();
  expect(app.disk.get('DATA/store-cache/start.json')).toBe(file);
});

/** Uses the app until it is ended by a call to the disk. The long message makes the journal give way to a new file. */
async function use(lastCall: number) {
  const early = ['a', 'b', 'c'];
  const fake = fakeServer({ [TALKS]: JSON.stringify([talk('talk', ...early)]) });
  const app: Phone = { ...phone(), lastCall };
  const page = await openPage(fake, app);
  void page.fillUp();
  await vi.advanceTimersByTimeAsync(5000);
  // Collects the server's data after the start and after each round, six states in a full run.
  // Each round changes the talk and the theme together, so a mixture of two rounds would match
  // none of them.
  const states = [fake.server.data];
  // Disk calls up to here belong to the start. If the app ends within them, there may be no usable
  // cache yet, which the caller has to allow for.
  const firstCalls = page.files.counted.calls;
  for (const text of ['1', '2', 'x'.repeat(210_000), '3', '4']) {
    page.store.setItem(TALKS, JSON.stringify([talk('talk', ...early, text)]));
    page.store.setItem(THEME, text.slice(0, 5));
    await vi.advanceTimersByTimeAsync(5000);
    states.push(fake.server.data);
  }
  const { calls } = page.files.counted;
  page.kill();
  return { fake, app, states, firstCalls, calls };
}

test('wherever the app is ended, the next start shows one state that the server had', async () => {
  // A run without a limit measures how many disk calls there are. The loop then repeats the same
  // use and ends the app at each of them in turn, and once after the last.
  const { firstCalls, calls } = await use(Infinity);
  // Five lines alone take five calls.
  expect(calls).toBeGreaterThan(firstCalls + 5);
  for (let lastCall = 1; lastCall <= calls + 1; lastCall++) {
    const { fake, app, states } = await use(lastCall);
    // Without what the browser has staged.
    const offline = await openPage(fake, { ...restarted(app, NEVER), ...browser() });
    const shown = await allOf(offline);
    offline.kill();
    // After the start's calls, the page must show one of the collected states. During them, an
    // empty page is allowed as well as the first state. lastCall stands on both sides so that a
    // failure tells which call it was.
    if (lastCall > firstCalls) expect([lastCall, states]).toEqual([lastCall, expect.arrayContaining([shown])]);
    else expect([{}, states[0]]).toContainEqual(shown);
    const online = await openPage(fake, restarted(app));
    expect(await allOf(online)).toEqual(fake.server.data);
    online.kill();
  }
});

test.each([
  ['gone', () => ''],
  ['half written', (lines: string) => lines.slice(0, lines.length / 2)],
  ['cut off at its end', (lines: string) => lines.slice(0, -9)],
  ['without a text', (lines: string) => lines.replace('{', '\0')],
])('earlier messages come from the server when their file is %s', async (_, spoil) => {
  // Four messages a talk, because the last ones come with the start and only earlier ones need the
  // file that is spoiled here.
  const data = { [TALKS]: JSON.stringify([talk('a', '1', '2', '3', '4'), talk('b', '5', '6', '7', '8')]) };
  const { fake, app } = await usedPhone(data);
  const file = 'store-cache/histories';
  write(app, file, spoil(Buffer.from(app.disk.get(`DATA/${file}`)!).toString()));
  const page = openPageNow(fake, restarted(app, late(9000)));
  await vi.advanceTimersByTimeAsync(2000);
  await allOf(page);
  await settle();
  expect(page.store.snapshot()).toEqual(data);
  page.kill();
  // By now, the phone has them again.
  expect(await allOf(await openPage(fake, restarted(app, NEVER)))).toEqual(data);
});

test('unconfirmed changes, keys and a long recording stay out of the file, and the recording comes back', async () => {
  const sample = `data:audio/wav;base64,${'QUFB'.repeat(20_000)}`;
  const settings = JSON.stringify({ name: 'mine', mimoTtsCloneSample: sample });
  const { fake, app } = await usedPhone({ [KEYS]: '{"apiKey":"secret-key"}', [SETTINGS]: settings, [THEME]: 'light' });
  const page = await openPage(fake, restarted(app));
  page.store.setItem(KEYS, '{"apiKey":"secret-key-2"}');
  await settle();
  // From here the theme's new value is refused, and the bubble's below can't be sent at all: two
  // ways for a change to stay unconfirmed.
  fake.server.refuse = () => ({ kind: 'refused', status: 413, code: 'KEY_TOO_LARGE', message: '' });
  page.store.setItem(THEME, 'refused');
  await settle();
  fake.server.up = false;
  page.store.setItem('ostrel_rd_bubble', 'undelivered');
  await settle();
  page.kill();
  // The pattern for the key matches both the old and the new one. QUFB stands for the recording,
  // in whose place the file holds the reference checked next.
  expect(read(app)).not.toMatch(/secret-key|QUFB|refused|undelivered/);
  expect(read(app)).toContain('file:mimo-clone');

  // The recording's raw bytes: 80,000 base64 characters make 60,000 bytes. From them the page can
  // build the same data URL again.
  write(app, 'ostrel-data/main/voice-samples/mimo-clone.bin', 'AAA'.repeat(20_000));
  // A new browser() takes away what was staged there, so the page shows the confirmed 'light', and
  // neither the keys nor the two unconfirmed changes.
  const offline = await openPage(fake, { ...restarted(app, NEVER), ...browser() });
  expect(offline.store.snapshot()).toEqual({ [SETTINGS]: settings, [THEME]: 'light' });
  offline.kill();

  // Without the file, it counts as not set, until the server brings it.
  app.disk.delete('DATA/ostrel-data/main/voice-samples/mimo-clone.bin');
  Object.assign(fake.server, { up: true, refuse: null });
  const next = openPageNow(fake, { ...restarted(app, late(5000)), ...browser() });
  await vi.advanceTimersByTimeAsync(2000);
  expect(next.store.getItem(SETTINGS)).toBe('{"name":"mine"}');
  await settle();
  // Compared as objects, because the order of the keys may differ once the recording has been put
  // back.
  expect(JSON.parse(next.store.getItem(SETTINGS)!)).toEqual(JSON.parse(settings));
  expect(next.store.getItem(KEYS)).toBe('{"apiKey":"secret-key-2"}');
});

/** What an older version has left in the app's folder, where it kept whole values. */
const OLD_VALUES = {
  [TALKS]: JSON.stringify([talk('a', '1'), talk('b', '4')]),
  [THEME]: 'dark',
  [KEYS]: '{"apiKey":"secret-key"}',
};
/**
 * No page has run on this phone yet: the old values are in store.json, and there is no cache from
 * an earlier page.
 */
function updatedPhone(): Phone {
  const app = phone();
  write(app, 'store.json', JSON.stringify(OLD_VALUES));
  return app;
}

test('what an older version has left shows at once, and the server gets all that it has never had', async () => {
  const fake = fakeServer({ [TALKS]: JSON.stringify([talk('a', '1', '2', '3'), talk('deleted', '5')]) });
  // The server once had the talk 'deleted' and loses it through a write, so it can tell a deleted
  // talk from one that it never had. Talk 'b' is of the second kind.
  fake.server.write({ data: { [TALKS]: JSON.stringify([talk('a', '1', '2', '3')]) } });
  const app = updatedPhone();
  const deleted = JSON.stringify([talk('a', '1'), talk('b', '4'), talk('deleted', '5')]);
  write(app, 'store.json', JSON.stringify({ ...OLD_VALUES, [TALKS]: deleted }));
  const page = openPageNow(fake, { ...app, ready: late(5000) });
  await vi.advanceTimersByTimeAsync(2000);
  expect(page.store.snapshot()).toEqual({ ...OLD_VALUES, [TALKS]: deleted });
  await settle();
  // Talk 'a' keeps the server's messages 2 and 3, which the old file lacks; 'b' is added;
  // 'deleted' stays away, although the old file has it.
  const joined = { ...OLD_VALUES, [TALKS]: JSON.stringify([talk('a', '1', '2', '3'), talk('b', '4')]) };
  expect([fake.server.data, page.store.snapshot()]).toEqual([joined, joined]);
  expect(read(app)).not.toContain('secret-key');
});

test('wherever the app is ended, all that an older version has left reaches the server', async () => {
  // Forty runs end at disk calls 1 to 40. Forty more have no such limit and are killed between 990
  // and 1068 ms, in steps of 2 ms around the server's arrival at 1000.
  const calls = Array.from({ length: 40 }, (_, at) => ({ lastCall: at + 1, ms: 30_000 }));
  const moments = Array.from({ length: 40 }, (_, at) => ({ lastCall: Infinity, ms: 990 + at * 2 }));
  for (const { lastCall, ms } of [...calls, ...moments]) {
    const fake = fakeServer();
    const app = updatedPhone();
    const page = openPageNow(fake, { ...app, lastCall, ready: late(1000) });
    await vi.advanceTimersByTimeAsync(ms);
    page.kill();
    // Without what the browser has staged: that may have had no room.
    const next = await openPage(fake, { ...restarted(app), ...browser() });
    await settle();
    // The first two entries only identify the run in a failure. The last says whether the old key
    // is still readable on the disk, which it must not be after the handover.
    const left = [lastCall, ms, fake.server.data, next.store.getItem(THEME), /secret-key/.test(read(app))];
    expect(left).toEqual([lastCall, ms, OLD_VALUES, 'dark', false]);
    next.kill();
  }
});

test('what the server refuses of it stays on the phone for the next start, also when a backup is imported', async () => {
  const fake = fakeServer();
  fake.server.refuse = (patch) =>
    THEME in patch ? { kind: 'refused', status: 413, code: 'KEY_TOO_LARGE', message: '', key: THEME } : null;
  const app = updatedPhone();
  const page = await openPage(fake, app);
  await settle();
  // Holds the cache back as an import does, and never lets it go on, since the page is killed
  // next. The refused theme has to survive that on the disk, because the next page gets a new
  // browser().
  await page.backend.hold!();
  page.kill();
  fake.server.refuse = null;
  await openPage(fake, { ...restarted(app), ...browser() });
  await settle();
  expect(fake.server.data).toEqual(OLD_VALUES);
});

test('a page that has begun before it could read them gets an older version’s values later', async () => {
  const fake = fakeServer();
  const page = await openPage(fake, { ...updatedPhone(), filesAfter: 1000 });
  expect(page.store.snapshot()).toEqual({});
  // Set before the old values are there. When they arrive, the old theme 'dark' must not replace
  // it, while the other old values still join.
  page.store.setItem(THEME, 'system');
  await settle();
  const joined = { ...OLD_VALUES, [THEME]: 'system' };
  expect([fake.server.data, page.store.snapshot()]).toEqual([joined, joined]);
});

// At 0 ms the server is there from the beginning. At 1600 ms the page has already started from its
// cache, so the lost talks have to be given back later.
test.each([0, 1600])('what damage has cost the server that is up after %i ms, the phone gives back', async (ms) => {
  const data = { [TALKS]: JSON.stringify([talk('a', '1', '2', '3'), talk('b', '4')]), [THEME]: 'dark' };
  const { fake, app } = await usedPhone(data);
  fake.server.restore({ [THEME]: 'dark' }, 1);
  const page = await openPage(fake, restarted(app, late(ms)));
  await settle();
  expect([fake.server.data, page.store.snapshot()]).toEqual([data, data]);
});

test.each([
  ['', {}],
  [', nor its picture', { imageDataUrl: PICTURE }],
])('after damage, the phone gives back no message that was deleted%s', async (_, picture) => {
  const stored = (...messages: object[]) => ({ [TALKS]: JSON.stringify([{ id: 'a', messages }]) });
  const [lost, deleted] = [{ id: '1' }, { id: '2', ...picture }];
  const { fake, app } = await usedPhone(stored(lost, deleted));
  // The damage takes message 1, and the write below then deletes message 2. The phone knew both,
  // so it has to tell a loss from a deletion and return message 1 alone.
  fake.server.restore(stored(deleted), 1);
  fake.server.write({ parts: true, data: { [`${TALKS}/a/messages/2`]: null } });
  const page = await openPage(fake, restarted(app));
  await settle();
  expect([fake.server.data, page.store.snapshot()]).toEqual([stored(lost), stored(lost)]);
});

test('after an import that the app didn’t survive, the next start waits for the server', async () => {
  const { fake, app } = await usedPhone({ [THEME]: 'light' });
  const page = await openPage(fake, restarted(app));
  const goOn = await page.backend.hold!();
  // read() puts a line break between entries, so an empty result also means that at most one entry
  // is left on the disk.
  expect(read(app)).toBe('');
  goOn();
  await settle();
  expect(read(app)).toContain(THEME);
  // This time the function that would let the cache go on isn't called, as when the app ends
  // during an import. The next page then has no old 'light' to show and stays empty until the
  // server is there at 12 seconds.
  await page.backend.hold!();
  fake.server.write({ data: { [THEME]: 'from the backup' } });
  await settle();
  page.kill();
  const next = openPageNow(fake, restarted(app, late(12_000)));
  await vi.advanceTimersByTimeAsync(11_000);
  expect(next.store.snapshot()).toEqual({});
  await vi.advanceTimersByTimeAsync(2000);
  expect(next.store.snapshot()).toEqual({ [THEME]: 'from the backup' });
});

/** As the loader does at each start: fills in what is missing, and writes all of it. */
function startSettings(page: Page) {
  const read = () => JSON.parse(page.store.getItem(SETTINGS) ?? '{}');
  // Merges top-level keys only; a new `providers` list replaces the stored one as a whole.
  const change = (changes: object) => page.store.setItem(SETTINGS, JSON.stringify({ ...read(), ...changes }));
  const firstProvider = { id: `default${page.store.clientId()}` };
  change({ size: 1, speed: 1, providers: [firstProvider], ...read() });
  return { read, change };
}

const PROFILE = 'ostrel_user_profile';

const NEW_PROVIDERS = [{ id: 'mine', model: 'b' }, { id: 'second' }];
const OLD = { size: 9, speed: 9, providers: [{ id: 'old' }], kept: true };
/**
 * Speed 4 is the user's. Size stays 9, because the 1 on the phone was just a default. The provider
 * lists are joined without the default provider, and `kept`, unknown to the phone, remains.
 */
const JOINED = { size: 9, speed: 4, providers: [...OLD.providers, ...NEW_PROVIDERS], kept: true };

test.each([
  ['a new server', 'at the next start', null, { size: 1, speed: 4, providers: NEW_PROVIDERS }],
  ['a new server', 'while the page is open', null, { size: 1, speed: 4, providers: NEW_PROVIDERS }],
  ['the server of a lost cache', 'at the next start', OLD, JOINED],
  ['the server of a lost cache', 'while the page is open', OLD, JOINED],
])('what the user changes at several starts without data reaches %s that comes %s', async (_, when, old, joined) => {
  // These data are on the server alone: the phone is new, so its pages can't know that there is
  // anything to join with.
  const data = { [SETTINGS]: JSON.stringify(old), [TALKS]: JSON.stringify([talk('old', '1')]), [THEME]: 'dark' };
  const fake = fakeServer(old ? data : {});
  fake.server.up = false;
  const app = phone();

  const first = await openPage(fake, app);
  let settings = startSettings(first);
  await settle();
  settings.change({ speed: 2, providers: [{ id: 'mine', model: 'a' }] });
  first.store.setItem(TALKS, JSON.stringify([talk('new', '2')]));
  first.store.setItem(PROFILE, '{"name":"小雨","avatar":""}');
  // Killed after the end of the window, without an event.
  await vi.advanceTimersByTimeAsync(1000);
  first.kill();

  // The same browser storage is used again, so what the killed page noted there must be enough to
  // restore the settings without a server.
  const second = await openPage(fake, app);
  settings = startSettings(second);
  expect(settings.read()).toMatchObject({ size: 1, speed: 2, providers: [{ id: 'mine', model: 'a' }] });
  settings.change({ speed: 3, providers: NEW_PROVIDERS });
  second.store.setItem(TALKS, JSON.stringify([talk('new', '2', '3')]));
  second.store.setItem(THEME, 'system');
  second.close();

  let last = await openPage(fake, app);
  startSettings(last).change({ speed: 4 });
  if (when === 'at the next start') last.close();
  fake.server.up = true;
  // In the other rows the page stays open and has to notice by itself that the server is up.
  if (when === 'at the next start') last = await openPage(fake, app);
  await settle();
  // Fills in the defaults once more, now on top of the joined settings, to show that this changes
  // nothing.
  startSettings(last);
  await settle();
  for (const stored of [fake.server.data, last.store.snapshot()]) {
    expect(JSON.parse(stored[SETTINGS]!)).toEqual(joined);
    expect(JSON.parse(stored[TALKS]!)).toHaveLength(old ? 2 : 1);
    expect(JSON.parse(stored[TALKS]!)).toContainEqual(talk('new', '2', '3'));
    expect(stored).toMatchObject({ [THEME]: 'system', [PROFILE]: '{"name":"小雨","avatar":""}' });
  }
});

test.each([0, 1, 2, 3, 4, 5, 6])('an app that ends after %i steps of handing these over loses none', async (steps) => {
  const fake = fakeServer({ [SETTINGS]: JSON.stringify(OLD) });
  fake.server.up = false;
  const app = phone();
  const first = await openPage(fake, app);
  startSettings(first);
  await settle();
  startSettings(first).change({ speed: 4, providers: NEW_PROVIDERS });
  first.close();

  // It loads, and its save doesn't arrive any more.
  Object.assign(fake.server, { up: true, refuse: () => ({ kind: 'unreachable' }) });
  // One counter for both setItem and removeItem: the first `steps` calls take effect, and later
  // ones are dropped without an error. With 2, for instance, the third write or removal is the
  // first to be lost.
  let done = 0;
  const once =
    <Args extends string[]>(step: (...args: Args) => void) =>
    (...args: Args) =>
      void (done++ < steps && step(...args));
  const ended = await openPage(fake, { ...app, setItem: once(app.setItem), removeItem: once(app.removeItem) });
  ended.kill();
  fake.server.refuse = null;

  // Gets the plain storage functions again, but the state that the interrupted page left behind.
  // The result must be the same joined settings wherever the steps stopped.
  const last = await openPage(fake, app);
  await settle();
  expect(JSON.parse(fake.server.data[SETTINGS]!)).toEqual(JOINED);
  expect(JSON.parse(last.store.getItem(SETTINGS)!)).toEqual(JOINED);
});

test('without data and server the page starts all the same, and a plug-in’s defaults replace nothing later', async () => {
  const fake = fakeServer({ ostrel_plugin_clock: 'mine' });
  fake.server.up = false;
  const page = await openPage(fake, phone());
  let isLoaded = false;
  void page.parts.whenLoaded.then(() => (isLoaded = true));
  // No time passes, only pending callbacks run, so the page must count as loaded without waiting
  // for any timeout.
  await vi.advanceTimersByTimeAsync(0);
  expect(isLoaded).toBe(true);
  page.store.setItem('ostrel_plugin_clock', 'default');
  for (const shape of ['round', 'square']) {
    page.store.setItem('ostrel_rd_bubble', shape);
    await settle();
  }
  fake.server.up = true;
  await settle();
  // The clock keeps the server's 'mine'. The bubble was unknown to the server and gets the later
  // of its two values.
  expect(fake.server.data).toEqual({ ostrel_plugin_clock: 'mine', ostrel_rd_bubble: 'square' });
  expect(page.store.snapshot()).toEqual(fake.server.data);
});

test('the user hears once an outage that changes wait on the phone, and nothing while the server starts', async () => {
  const { fake, app } = await usedPhone({ [THEME]: 'light' });
  const page = openPageNow(fake, restarted(app, late(9000)));
  const reached: boolean[] = [];
  page.parts.serverReached.add((isThere) => void reached.push(isThere));
  await vi.advanceTimersByTimeAsync(2000);
  page.store.setItem(THEME, 'dark');
  await settle();
  // The 9 seconds of starting up are no outage: no failure is reported, and listeners hear a
  // single true, without a false before it.
  expect([page.failures, reached, fake.server.data]).toEqual([[], [true], { [THEME]: 'dark' }]);
  for (const outage of [1, 2]) {
    fake.server.up = false;
    for (const change of ['a', 'b', 'c']) {
      page.store.setItem(THEME, `${change}${outage}`);
      await settle();
    }
    // Three changes fail in each outage, but the count rises by one only: 1 after the first
    // outage, 2 after the second. So the report must become possible again once the server has
    // been back.
    expect(page.failures).toHaveLength(outage);
    fake.server.up = true;
    await settle();
    expect(fake.server.data).toEqual({ [THEME]: `c${outage}` });
  }
  expect(page.failures[0]).toMatchObject({ code: 'LOCAL_SERVER_DOWN' });
  expect(reached).toEqual([true, false, true, false, true]);
});
