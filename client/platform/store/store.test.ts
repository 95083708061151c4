/*
 * Plays whole pages, their browser storage and a fake server against each other, and checks that
 * no change is lost, repeated over newer data or brought back after a deletion. A test opens one
 * or more pages on one server, writes through the store as plug-ins do or through parts as the
 * page does, and disturbs the server, the connection or the page in between. Pages opened with the
 * same storage act as tabs or as a reload, so what one keeps back the next can deliver. Time
 * stands still until a test moves it, and expectations therefore hold for exact moments. In the
 * end they compare the server's data with what the pages show.
 */
import { expect, test, vi } from 'vitest';
import {
  browser,
  fakeServer,
  openPage,
  openPageNow,
  phone,
  type Fake,
  type Page,
  moveTimeByHand,
} from '../../../test/store-pages.ts';
import type { SaveOutcome } from './backend.ts';

// Must run before the tests, as nothing below waits in real time. An hour without a server passes
// at once, and whatever is due by a timer happens only while a test advances the clock.
moveTimeByHand();

const THEME = 'ostrel_theme';
/**
 * Holds a JSON list of conversations, which is kept in parts: a path such as key/a/messages/m
 * names one message. The theme, in contrast, is one plain text that can only be replaced as a
 * whole.
 */
const TALKS = 'ostrel_open_conversations';
const FULL: SaveOutcome = { kind: 'refused', status: 507, code: 'FULL', message: '' };
/**
 * Twenty seconds of the moved clock cover the latencies up to three seconds that tests combine
 * with it. The test with a latency of a minute has to advance the time itself and lower the
 * latency again before it settles.
 */
const settle = () => vi.advanceTimersByTimeAsync(20_000);

test('a window of writes leaves as one patch, and only listed keys leave', async () => {
  const fake = fakeServer();
  const { store } = await openPage(fake, browser());
  store.setItem(THEME, 'light');
  store.setItem('scratch', 'mine');
  store.setItem(THEME, 'dark');
  store.removeItem('ostrel_plugin_pet');
  await settle();
  // Two writes of the theme leave only the last one, and a removal travels as null, even for a key
  // that the server never had. The patch must equal this exactly, so the unlisted key would show
  // here.
  expect(fake.server.received).toEqual([{ [THEME]: 'dark', ostrel_plugin_pet: null }]);
  expect(store.getItem('scratch')).toBe('mine');
});

test('nothing that a page writes during an import and until its reload comes back, unless the import fails', async () => {
  for (const fails of [true, false]) {
    const fake = fakeServer({ [THEME]: 'light', [TALKS]: '[]' });
    const storage = browser();
    const page = await openPage(fake, storage);
    // The two writes meet the hold in different states: the first has been sent by the flush, the
    // second is still waiting. The first must arrive in spite of the hold, the second must not.
    page.store.setItem(THEME, 'on the road');
    page.store._flush();
    page.store.setItem(THEME, 'behind it');
    const goOn = page.holdWrites();
    const arrived = page.saveNow();
    await vi.advanceTimersByTimeAsync(100);
    // The promise is taken first and awaited only after time has moved. Awaiting it at once would
    // hang, because the answer needs the clock and nobody else advances it.
    await arrived;
    expect(fake.server.data[THEME]).toBe('on the road');
    if (!fails) fake.server.write({ data: { [THEME]: 'from the backup' } });
    page.store.setItem(TALKS, JSON.stringify([talk('late')]));
    await settle();
    // After a successful import the writes stay held until the page closes. The next page opens on
    // the same storage, so a late talk or 'behind it' that had been kept there would be delivered
    // and would show in the server's data.
    if (fails) goOn();
    page.close();
    const next = await openPage(fake, storage);
    await settle();
    expect(fake.server.data).toEqual(
      fails
        ? { [THEME]: 'behind it', [TALKS]: JSON.stringify([talk('late')]) }
        : { [THEME]: 'from the backup', [TALKS]: '[]' },
    );
    expect(next.store.snapshot()).toEqual(fake.server.data);
  }
});

test('what was on the road when the server ended, and an import with it, is not lost', async () => {
  const fake = fakeServer({ [THEME]: 'light' });
  const page = await openPage(fake, browser());
  page.store.setItem(THEME, 'dark');
  page.store._flush();
  const goOn = page.holdWrites();
  // The flushed save is on its way when the server ends, and writes are still held while it fails.
  // Its change has to go back to what is waiting, so that it leaves again after the hold and the
  // break are over.
  fake.server.up = false;
  await settle();
  goOn();
  fake.server.up = true;
  page.reconnect();
  await settle();
  expect(fake.server.data[THEME]).toBe('dark');
});

test('a whole list that an older version has kept back shows once it has arrived, and deletes nothing', async () => {
  const [known, theirs, mine] = ['known', 'theirs', 'mine'].map((id) => talk(id));
  const fake = fakeServer({ [TALKS]: JSON.stringify([known, theirs]), [THEME]: 'light' });
  const storage = browser();
  // Written by hand under the key that the staging reads, with the whole list as one text and
  // without any fingerprints of what it may replace. It lacks 'theirs', which must not be taken
  // for a deletion.
  storage.setItem('ostrel_store_stage', JSON.stringify({ [TALKS]: JSON.stringify([known, mine]), [THEME]: 'dark' }));
  const page = await openPage(fake, storage);
  await settle();
  for (const data of [page.store.snapshot(), fake.server.data]) {
    expect(data[THEME]).toBe('dark');
    expect(JSON.parse(data[TALKS]!)).toEqual(expect.arrayContaining([known, theirs, mine]));
  }
  // The check above would also accept a talk that is there twice. Three parts below the list rule
  // that out.
  expect(page.parts.below(TALKS)).toHaveLength(3);
  expect(page.changes.flat()).toContain(TALKS);
  // Confirmed changes are taken out of the staging, and a record that has become empty is removed
  // from the storage rather than written as an empty object.
  expect(storage.entries.size).toBe(0);
});

test('a message that a plug-in adds without an id costs nobody the others', async () => {
  const fake = fakeServer({ [TALKS]: JSON.stringify([talk('talk', 'first')]) });
  const [one, other] = [await openPage(fake, browser()), await openPage(fake, browser())];
  // Writes the whole list as a plug-in does, from the copy of its own page. Both pages add before
  // either has heard of the other, so each list lacks the other's message.
  const add = ({ store }: Page, message: object) => {
    const [conversation] = JSON.parse(store.getItem(TALKS)!);
    store.setItem(TALKS, JSON.stringify([{ ...conversation, messages: [...conversation.messages, message] }]));
  };
  add(one, { text: 'from a plug-in' });
  add(other, { id: 'second' });
  await settle();
  // The message gets an id on the way. Both pages must end with three messages, which fails if
  // each of them counted the nameless message as a new one again.
  const own = { id: expect.any(String), text: 'from a plug-in' };
  for (const { parts } of [one, other]) {
    const { messages } = JSON.parse(parts.read(TALKS)!)[0];
    expect(messages).toHaveLength(3);
    expect(messages).toEqual(expect.arrayContaining([{ id: 'first' }, { id: 'second' }, own]));
  }
});

test('a slow save is never overtaken: later writes wait and leave together', async () => {
  const fake = fakeServer();
  const { store } = await openPage(fake, browser());
  fake.server.latency = 3000;
  // One value a second against an answer that takes three. While '1' is on its way the next ones
  // replace each other, so '2', '3' and '4' never leave and '5' goes out alone.
  for (const value of ['1', '2', '3', '4', '5']) {
    store.setItem(THEME, value);
    await vi.advanceTimersByTimeAsync(1000);
  }
  await settle();
  expect(fake.server.received.map((patch) => patch[THEME])).toEqual(['1', '5']);
});

// Each row gives a name, what happens before the write, and what the server holds when the waiting
// ends. The last two rows expect undefined: the promise must resolve even if nothing could be
// stored, or its caller would wait forever.
test.for<[string, (page: Page, fake: Fake) => unknown, unknown]>([
  ['at once', () => {}, 'dark'],
  ['behind a slow save', ({ store }) => (store.setItem(THEME, 'light'), store._flush()), 'dark'],
  ['after a break of the live stream', ({ disconnect }) => disconnect(), 'dark'],
  ['not to a server that is gone', (_, { server }) => (server.up = false), undefined],
  ['not to a server that refuses it', (_, { server }) => (server.refuse = () => FULL), undefined],
])('who waits for a save is answered when it has arrived: %s', async ([, prepare, stored]) => {
  const fake = fakeServer();
  const page = await openPage(fake, browser());
  prepare(page, fake);
  page.store.setItem(THEME, 'dark');
  // Tells a promise that is still open from one that has resolved while the server holds nothing,
  // which gives undefined.
  let atTheEnd: unknown = 'still waiting';
  void page.saveNow().then(() => (atTheEnd = fake.server.data[THEME]));
  // A tenth of a second leaves no room for a later retry. In the second row two saves have to
  // follow each other within it, as 'light' has already been sent.
  await vi.advanceTimersByTimeAsync(100);
  expect(atTheEnd).toBe(stored);
});

test('who waits for a save after a start without the server has it delivered once the server is there', async () => {
  const fake = fakeServer();
  // The page has never loaded when it writes. The server has no theme either, so the change
  // replaces nothing and may be delivered once a load has succeeded.
  fake.server.up = false;
  const { store, saveNow } = await openPage(fake, browser());
  store.setItem(THEME, 'dark');
  fake.server.up = true;
  const saved = saveNow();
  await vi.advanceTimersByTimeAsync(100);
  await saved;
  expect(fake.server.data[THEME]).toBe('dark');
});

test('what is written while the server is gone arrives after it is back, with or without a reload', async () => {
  for (const reload of [true, false]) {
    const fake = fakeServer({ [THEME]: 'light' });
    const storage = browser();
    const page = await openPage(fake, storage);
    fake.server.up = false;
    page.store.setItem(THEME, 'dark');
    await settle();
    expect(fake.server.data[THEME]).toBe('light');
    fake.server.up = true;
    if (reload) {
      page.kill();
      // Nothing has moved the clock between opening the page and this read, so the value kept in
      // the storage must show before it is delivered. The server still says 'light' here.
      expect((await openPage(fake, storage)).store.getItem(THEME)).toBe('dark');
    } else {
      page.reconnect();
    }
    await settle();
    expect(fake.server.data[THEME]).toBe('dark');
    expect(storage.entries.size).toBe(0);
  }
});

test('what two tabs keep back at the same moment arrives, although only one of them has it stored', async () => {
  for (const isClosed of [false, true]) {
    const fake = fakeServer({ [THEME]: 'light' });
    const storage = browser();
    const page = await openPage(fake, storage);
    fake.server.up = false;
    page.store.setItem(THEME, 'dark');
    await settle();
    // The other tab had read the storage before this one wrote to it.
    storage.entries.clear();
    if (isClosed) page.close();
    fake.server.up = true;
    if (isClosed) await openPage(fake, storage);
    else page.reconnect();
    await settle();
    expect(fake.server.data[THEME]).toBe('dark');

    // Once delivered, it doesn't come back over what the user has chosen since.
    fake.server.write({ data: { [THEME]: 'light' } });
    // The page has seen 'dark' confirmed, so a new connection must not send it again. If it were
    // still waiting in memory after the storage was emptied, it would overwrite 'light' here.
    page.reconnect();
    await settle();
    expect(fake.server.data[THEME]).toBe('light');
  }
});

test('the last word of a page that closes counts, though two tabs are delivering what stood there before', async () => {
  const fake = fakeServer({ [THEME]: 'light' });
  const storage = browser();
  const [tab, ended] = [await openPage(fake, storage), await openPage(fake, storage)];
  fake.server.up = false;
  ended.store.setItem(THEME, 'dark');
  await settle();
  ended.kill();
  fake.server.up = true;
  tab.reconnect();
  // Steps of 6 ms instead of a full settle keep the deliveries of 'dark' under way when 'system'
  // is written. Their confirmation must not clear the newer word: the staging forgets a part only
  // if its staged text equals the confirmed one.
  await vi.advanceTimersByTimeAsync(6);
  const page = await openPage(fake, storage);
  await vi.advanceTimersByTimeAsync(6);
  page.store.setItem(THEME, 'system');
  page.close();
  await settle();
  expect(fake.server.data[THEME]).toBe('system');
});

test('a value that the browser has no room for costs no other change when the page ends', async () => {
  const fake = fakeServer();
  // Room for 100,000, while the recording alone takes 200,000. The staging first tries to keep
  // everything, then values up to 1,000,000, which still includes the recording, and then up to
  // 100,000, which leaves it out and keeps the talk.
  const storage = browser(100_000);
  const page = await openPage(fake, storage);
  fake.server.up = false;
  page.store.setItem(TALKS, JSON.stringify([talk('new', 'before')]));
  await settle();
  page.store.setItem('ostrel_plugin_recording', 'x'.repeat(200_000));
  await settle();
  // Written after the recording has failed to fit. The staging reads what had no room from memory,
  // adds the theme and goes through the shorter lengths again, so theme and talk both reach the
  // storage.
  page.store.setItem(THEME, 'dark');
  await settle();
  page.kill();
  fake.server.up = true;
  await openPage(fake, storage);
  await settle();
  // The recording is missing from the expected data: it was held in the page's memory alone and
  // ended with the page.
  expect(fake.server.data).toEqual({ [THEME]: 'dark', [TALKS]: JSON.stringify([talk('new', 'before')]) });
});

/**
 * Builds a conversation whose messages consist of ids alone. The tests above can use it although
 * it is declared here, because their bodies run after the whole module has been evaluated.
 */
const talk = (id: string, ...said: string[]) => ({ id, messages: said.map((id) => ({ id })) });
/**
 * More messages than a page gets at first: it starts with the last two, 'm7' and 'm8', and the
 * other seven come later.
 */
const NINE = ['m0', 'm1', 'm2', 'm3', 'm4', 'm5', 'm6', 'm7', 'm8'];

test('earlier messages come when a screen waits for them, at once for a plug-in, or in the background', async () => {
  const fake = fakeServer({ [TALKS]: JSON.stringify(['a', 'b', 'c'].map((id) => talk(id, ...NINE))) });
  const page = await openPage(fake, browser());
  const here = (id: string) => page.parts.below(`${TALKS}/${id}/messages`).length;
  const arrived: string[][] = [];
  page.parts.historiesArrived.add((news) => void arrived.push([...news.keys()]));
  expect(['a', 'b', 'c'].map(here)).toEqual([2, 2, 2]);
  // Three callers ask for the same history at once and share one arrival: 'b' appears a single
  // time in the list checked at the end.
  for (let caller = 0; caller < 3; caller++) void page.parts.loadHistory(`${TALKS}/b/messages`);
  await settle();
  expect(['a', 'b', 'c'].map(here)).toEqual([2, 9, 2]);
  // Answers before it returns. The count is nine on the next line although the clock hasn't moved,
  // which a plug-in needs, as it reads synchronously.
  page.parts.loadHistoryNow(`${TALKS}/a/messages`);
  expect(['a', 'b', 'c'].map(here)).toEqual([9, 9, 2]);
  void page.fillUp();
  await settle();
  expect(['a', 'b', 'c'].map(here)).toEqual([9, 9, 9]);
  // Takes the conversation's id out of the path: '/messages' has nine characters, so the tenth
  // from the end is the letter before it, 'b' in '.../b/messages'. This works for ids of one
  // letter.
  expect(arrived.map((lists) => lists.map((list) => list.at(-10)))).toEqual([['b'], ['a'], ['c']]);
});

test('earlier messages come whole after a start without the server, whatever was heard or loaded meanwhile', async () => {
  const fake = fakeServer({ [TALKS]: JSON.stringify([talk('long', ...NINE)]) });
  fake.server.up = false;
  const page = await openPage(fake, browser());
  const edited = { id: 'm1', text: 'edited' };
  // The nine messages with 'm1' edited: 'm0', the edited one, then 'm2' to 'm8' from the slice.
  // 'm1' lies before the last two, so it also shows whether the earlier part of the history is up
  // to date.
  const all = [{ id: 'm0' }, edited, ...talk('', ...NINE).messages.slice(2)];
  fake.server.write({ data: { [TALKS]: JSON.stringify([{ id: 'long', messages: all }]) } });
  await vi.advanceTimersByTimeAsync(100);
  fake.server.up = true;
  page.reconnect();
  // A second connection starts while the first is still loading, so answers can come in another
  // order than their requests. An older answer that comes last must not bring back an older state.
  page.reconnect();
  await vi.advanceTimersByTimeAsync(5);
  // This load overtakes the second one.
  fake.server.latency = 1;
  fake.server.write({ data: { [THEME]: 'dark' } });
  page.catchUp();
  void page.fillUp();
  await settle();
  expect(JSON.parse(page.store.getItem(TALKS)!)[0].messages).toEqual(all);
});

test('a message whose delivery is repeated does not undo its deletion by another page', async () => {
  const fake = fakeServer({ [TALKS]: '[]' });
  const storage = browser();
  const page = await openPage(fake, storage);
  page.store.setItem(TALKS, JSON.stringify([talk('new', 'deleted', 'kept')]));
  page.close();
  await settle();
  // With parts set, the keys are paths and null deletes what lies there. The closed page has not
  // heard that its save arrived, so the next page delivers it again, with the deleted message in
  // it.
  fake.server.write({ parts: true, data: { [`${TALKS}/new/messages/deleted`]: null } });
  await openPage(fake, storage);
  await settle();
  expect(JSON.parse(fake.server.data[TALKS]!)).toEqual([talk('new', 'kept')]);
});

const PICTURE = `data:image/jpeg;base64,${'A'.repeat(2000)}`;

test('pictures stay on the server until a plug-in reads them, and no save of a page without them deletes one', async () => {
  const stored = (text: string) => [{ id: 'a', messages: [{ id: 'm', text, imageDataUrl: PICTURE }] }];
  const fake = fakeServer({ [TALKS]: JSON.stringify(stored('first')) });
  const storage = browser();
  const part = `${TALKS}/a/messages/m`;
  let page = await openPage(fake, storage);
  // Writes back the message as the page has it, without its picture. The server must read the
  // missing picture as one that the page doesn't have, not as a deletion.
  const say = (text: string) => page.parts.write(part, { ...JSON.parse(page.parts.read(part)!), text });
  const isHere = () => page.parts.read(part)!.includes(PICTURE);
  expect(isHere()).toBe(false);
  say('second');
  await settle();
  expect(JSON.parse(fake.server.data[TALKS]!)).toEqual(stored('second'));

  // What a browser has kept back for days goes by the words that its page has known.
  fake.server.up = false;
  say('third');
  page.close();
  await settle();
  fake.server.up = true;
  page = await openPage(fake, storage);
  await settle();
  // The text that was kept back has arrived, the picture is still on the server, and the reloaded
  // page has not fetched it for this.
  expect([JSON.parse(fake.server.data[TALKS]!), isHere()]).toEqual([stored('third'), false]);

  // Reading the whole value as a plug-in does is what brings the picture to the page, within this
  // one call.
  const read = JSON.parse(page.store.getItem(TALKS)!);
  expect(read).toEqual(stored('third'));
  // Makes the page compare without knowing the server's revisions. The picture that is already
  // here must stay, and since nothing differs no change may be reported.
  page.parts.copy.forgetRevisions();
  page.changes.length = 0;
  page.catchUp();
  await settle();
  expect([isHere(), page.changes]).toEqual([true, []]);
});

test('only messages come late: other lists of a conversation are whole from the start', async () => {
  const scenes = NINE.map((id) => ({ id }));
  const fake = fakeServer({ [TALKS]: JSON.stringify([{ ...talk('long', ...NINE), scenes }]) });
  const { parts } = await openPage(fake, browser());
  // The second path is left out of the read, so the messages don't appear in the result. The
  // scenes are nine as well, so their number alone doesn't make a list come late.
  expect(parts.read(`${TALKS}/long`, `${TALKS}/long/messages`)).toBe(JSON.stringify({ id: 'long', scenes }));
});

test('a plug-in reads everything, by one request, even while the first load is under way', async () => {
  const talks = JSON.stringify(['a', 'b', 'c'].map((id) => talk(id, ...NINE)));
  const fake = fakeServer({ [TALKS]: talks });
  // The first page is not awaited: its first load is still open when the plug-in reads. It must
  // get everything at once all the same.
  const [early, late] = [openPageNow(fake, browser()), await openPage(fake, browser())];
  expect([early.store.getItem(TALKS), late.store.snapshot()]).toEqual([talks, { [TALKS]: talks }]);
  expect(fake.server.historyLoads).toBe(2);
  await settle();
  expect(early.store.getItem(TALKS)).toBe(talks);
  // One request for each of the two pages. The first load, which arrives only now, must neither
  // cause another one nor put the shortened histories over the full ones.
  expect(fake.server.historyLoads).toBe(2);
});

test('a plug-in that could read only the end of a history deletes nothing before it', async () => {
  const fake = fakeServer({ [TALKS]: JSON.stringify([talk('long', ...NINE)]) });
  const page = await openPage(fake, browser());
  await settle();
  fake.server.up = false;
  // With the server gone the plug-in gets just 'm7' and 'm8'. The page fills up its history
  // afterwards, so it then knows more than the plug-in has seen.
  const [end] = JSON.parse(page.store.getItem(TALKS)!);
  fake.server.up = true;
  void page.fillUp();
  await settle();
  // Index 1 is 'm8', so the plug-in drops 'm7' and adds 'new'. 'm7' counts as deleted because the
  // plug-in had it; 'm0' to 'm6' are missing as well but were never shown to it, so they must
  // stay.
  end.messages = [end.messages[1], { id: 'new' }];
  page.store.setItem(TALKS, JSON.stringify([end]));
  await settle();
  expect(JSON.parse(fake.server.data[TALKS]!)).toEqual([talk('long', ...NINE.filter((id) => id !== 'm7'), 'new')]);
});

test('a page that slept through changes reads them before it writes again', async () => {
  const fake = fakeServer({ [TALKS]: '1' });
  const page = await openPage(fake, browser());
  await settle();
  // The server no longer knows of any listening page, so the next write reaches nobody. The page
  // learns of it by catching up; writing from its old copy would give '1, 3'.
  fake.server.pages.clear();
  fake.server.write({ data: { [TALKS]: '1, 2' } });
  page.catchUp();
  await settle();
  page.store.setItem(TALKS, `${page.store.getItem(TALKS)}, 3`);
  await settle();
  expect(fake.server.data[TALKS]).toBe('1, 2, 3');
});

test('what a server leaves unanswered is not lost with a hidden page that is ended', async () => {
  const fake = fakeServer({ [THEME]: 'light', [TALKS]: '[]' });
  const storage = browser();
  const page = await openPage(fake, storage);
  fake.server.latency = 60_000;
  // One change has been sent and gets no answer, the other is still waiting when the page is
  // hidden. Both must be in the storage by then, as the page is ended right after.
  page.store.setItem(THEME, 'dark');
  page.store._flush();
  page.store.setItem(TALKS, JSON.stringify([talk('late')]));
  page.hide();
  page.kill();
  fake.server.up = false;
  await vi.advanceTimersByTimeAsync(60_000);
  Object.assign(fake.server, { up: true, latency: 5 });
  await openPage(fake, storage);
  await settle();
  expect(fake.server.data).toEqual({ [THEME]: 'dark', [TALKS]: JSON.stringify([talk('late')]) });
  expect(storage.entries.size).toBe(0);
});

test('a delivery whose answer was lost is not repeated over newer data', async () => {
  const fake = fakeServer();
  const storage = browser();
  const page = await openPage(fake, storage);
  page.store.setItem(THEME, 'mine');
  page.close();
  await settle();
  expect(fake.server.data[THEME]).toBe('mine');
  // The closed page never learned that 'mine' had arrived, so it may still be staged for the next
  // page. By now the server holds a text which that change was not made to replace.
  fake.server.write({ data: { [THEME]: 'newer, from the tablet' } });
  const next = await openPage(fake, storage);
  await settle();
  expect(next.store.getItem(THEME)).toBe('newer, from the tablet');
  expect(fake.server.data[THEME]).toBe('newer, from the tablet');
});

test('a start without the server adds what is new and replaces nothing, with or without a reload', async () => {
  const talks = (...ids: string[]) => JSON.stringify(ids.map((id) => ({ id })));
  for (const reload of [true, false]) {
    const fake = fakeServer({ [THEME]: 'dark', [TALKS]: talks('old'), didevurude_open_api_secrets: '{"apiKey":"k"}' });
    const storage = browser();
    let page = await openPage(fake, storage);
    fake.server.up = false;
    // This page has loaded, so its list is a known change to what the server has. The page opened
    // next hasn't, and what it writes may come from defaults, such as the empty secrets: it may
    // add but not replace.
    page.store.setItem(TALKS, talks('old', 'undelivered'));
    page.close();
    page = await openPage(fake, storage);
    page.store.setItem(THEME, 'light');
    page.store.setItem('didevurude_open_api_secrets', '{}');
    page.store.setItem(TALKS, talks('new'));
    page.store.setItem('ostrel_rd_bubble', 'square');
    if (reload) page.close();
    fake.server.up = true;
    if (reload) page = await openPage(fake, storage);
    await settle();
    const expected = {
      [THEME]: 'dark',
      [TALKS]: expect.stringMatching(/old.*undelivered/),
      didevurude_open_api_secrets: '{"apiKey":"k"}',
      ostrel_rd_bubble: 'square',
    };
    expect(fake.server.data).toEqual(expected);
    expect(page.store.snapshot()).toEqual(expected);
  }
});

test('what comes late joins what others have written meanwhile, with or without a reload', async () => {
  // Hides the helper of the same name and gives the JSON text of a whole list with one
  // conversation, not an object.
  const talk = (...said: string[]) => JSON.stringify([{ id: 'talk', messages: said.map((id) => ({ id })) }]);
  for (const reload of [true, false]) {
    const fake = fakeServer({ [TALKS]: talk('before'), [THEME]: 'light' });
    const storage = browser();
    let phone = await openPage(fake, storage);
    fake.server.up = false;
    phone.store.setItem(TALKS, talk('before', 'on the way'));
    phone.store.setItem(THEME, 'dark');
    await settle();
    if (reload) phone.close();
    fake.server.up = true;
    const computer = await openPage(fake, browser());
    computer.store.setItem(TALKS, talk('before', 'at home', 'later'));
    computer.store.setItem(THEME, 'system');
    await settle();
    if (reload) phone = await openPage(fake, storage);
    // The first sign of the server may be that a delivery works again.
    else phone.store.setItem('ostrel_rd_bubble', 'square');
    await settle();
    expect(fake.server.data).toMatchObject({
      [TALKS]: talk('before', 'on the way', 'at home', 'later'),
      [THEME]: 'system',
    });
    expect(phone.store.snapshot()).toEqual(fake.server.data);
    expect(computer.store.snapshot()).toEqual(fake.server.data);
  }
});

test('two pages that write a list at the same time both keep what they added', async () => {
  const fake = fakeServer({ [TALKS]: '[{"id":"old"},{"id":"gone"}]' });
  const [page, other] = [await openPage(fake, browser()), await openPage(fake, browser())];
  page.store.setItem(TALKS, '[{"id":"old"},{"id":"mine"}]');
  other.store.setItem(TALKS, '[{"id":"old"},{"id":"theirs"}]');
  await settle();
  // Both pages left out 'gone', so it is deleted, but each also lacks the other's new record. That
  // one was unknown to the writer and must not count as deleted.
  expect(JSON.parse(fake.server.data[TALKS]!)).toEqual([{ id: 'old' }, { id: 'mine' }, { id: 'theirs' }]);
  expect([page.store.snapshot(), other.store.snapshot()]).toEqual([fake.server.data, fake.server.data]);
});

test('two pages that write different keys of one plug-in both keep them, whatever version has stored the others', async () => {
  const PET = `ostrel_mod_storage/pet`;
  for (const wroteWhole of [false, true]) {
    const old = { name: '团子', mood: 1 };
    const fake = fakeServer(wroteWhole ? {} : { ostrel_mod_storage: JSON.stringify({ pet: old }) });
    // A page that was open during an update goes on writing whole records.
    const whole = { ostrel_mod_storage: '{}', [PET]: JSON.stringify(old), [`${PET}/mood`]: null };
    if (wroteWhole) for (const _time of [1, 2]) fake.server.write({ parts: true, data: whole });
    const pages = [await openPage(fake, browser()), await openPage(fake, browser())];
    // The first page sets 'food', the second 'mood', each in a full copy of the record. The first
    // copy still says mood 1 and the second has no food, so only the member that differs from what
    // was read may be sent.
    for (const [at, { parts }] of pages.entries())
      parts.write(PET, { ...JSON.parse(parts.read(PET)!), [['food', 'mood'][at]!]: '茶' });
    await settle();
    for (const data of [fake.server.data, ...pages.map(({ store }) => store.snapshot())])
      expect(JSON.parse(data.ostrel_mod_storage!)).toEqual({ pet: { name: '团子', mood: '茶', food: '茶' } });
  }
});

test('changes from elsewhere never replace what this page has not delivered yet', async () => {
  const fake = fakeServer({ [THEME]: 'light', [TALKS]: '[]' });
  const page = await openPage(fake, browser());
  await settle();
  page.store.setItem(THEME, 'mine');
  fake.server.write({ data: { [THEME]: 'theirs', [TALKS]: '["theirs"]' } });
  await vi.advanceTimersByTimeAsync(100);
  expect(page.store.getItem(THEME)).toBe('mine');
  // The list from elsewhere is taken over and reported, the theme isn't, because the page's own
  // theme is still waiting. Reconnecting loads the server's state again and must make the same
  // exception.
  expect(page.changes).toEqual([[TALKS]]);
  page.reconnect();
  await vi.advanceTimersByTimeAsync(100);
  expect(page.store.getItem(THEME)).toBe('mine');
  await settle();
  expect(fake.server.data[THEME]).toBe('mine');
});

test('a refused value is reported, and the others of its window are kept', async () => {
  const fake = fakeServer();
  const page = await openPage(fake, browser());
  // Refuses any patch that contains the list and names the key at fault. The page can then report
  // that one value and send the theme without it.
  fake.server.refuse = (patch) =>
    TALKS in patch ? { kind: 'refused', status: 413, code: 'KEY_TOO_LARGE', message: '太大', key: TALKS } : null;
  page.store.setItem(TALKS, 'huge');
  page.store.setItem(THEME, 'dark');
  await settle();
  expect(page.failures).toEqual([{ code: 'KEY_TOO_LARGE', message: '太大' }]);
  expect(fake.server.data).toEqual({ [THEME]: 'dark' });
});

test.each([
  ['a full disk', 507],
  ['an ended login', 401],
  ['a server that lets the page in no more', 403],
  ['a proxy on the way', 413, ''],
])('what %s keeps out arrives with the next change', async (_, status, code = 'NOT_NOW') => {
  const fake = fakeServer();
  const page = await openPage(fake, browser());
  fake.server.refuse = () => ({ kind: 'refused', status, code, message: '现在不行' });
  page.store.setItem(TALKS, 'said meanwhile');
  await settle();
  expect(page.failures).toEqual([{ code, message: '现在不行' }]);
  fake.server.refuse = null;
  page.store.setItem(THEME, 'dark');
  await settle();
  expect(fake.server.data).toEqual({ [TALKS]: 'said meanwhile', [THEME]: 'dark' });
});

test('what is written during a save outlasts its failure, also when the live stream breaks in between', async () => {
  const fake = fakeServer({ [THEME]: 'light' });
  const page = await openPage(fake, browser());
  fake.server.latency = 2000;
  page.store.setItem(THEME, 'dark');
  page.store._flush();
  // Written while 'dark' is on its way. When that save fails, its text returns to the waiting
  // changes and must not cover this newer one.
  page.store.setItem(THEME, 'system');
  page.disconnect();
  fake.server.up = false;
  await settle();
  Object.assign(fake.server, { up: true, latency: 5 });
  page.reconnect();
  await settle();
  expect(fake.server.data[THEME]).toBe('system');
});

test.for<[string, (fake: Fake, fails: boolean) => void, failures: number]>([
  ['refuses', ({ server }, fails) => (server.refuse = fails ? () => FULL : null), 1],
  ['doesn’t hear', ({ server }, fails) => (server.up = !fails), 0],
])('what a server %s for a while arrives by itself, and the user is told once', async ([, setFailing, failures]) => {
  const fake = fakeServer();
  const page = await openPage(fake, browser());
  setFailing(fake, true);
  for (const value of ['light', 'dark', 'system']) {
    page.store.setItem(THEME, value);
    await settle();
  }
  // A whole hour of failing must not lead to further reports. Afterwards the value has to arrive
  // within five minutes without a new write or a reconnect, so the pauses between tries can't grow
  // beyond that.
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(page.failures).toHaveLength(failures);
  setFailing(fake, false);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(fake.server.data[THEME]).toBe('system');
});

test('restored data on the server replaces what the page showed', async () => {
  const fake = fakeServer();
  const page = await openPage(fake, browser());
  for (const value of ['a', 'b', 'c']) {
    page.store.setItem(THEME, value);
    await settle();
  }
  fake.server.restore({ [THEME]: 'from the backup' });
  page.reconnect();
  await settle();
  expect(page.store.getItem(THEME)).toBe('from the backup');
});

test('an open page gives back what damage has cost the server, and nothing that was deleted', async () => {
  const talks = [talk('a', '1', '2', '3'), talk('b', '4'), talk('c', '5')];
  const fake = fakeServer({ [TALKS]: JSON.stringify(talks), [THEME]: 'dark' });
  const page = await openPage(fake, browser());
  // A page starts with the last two messages of a talk. Without the full history it wouldn't have
  // message '1' of the first talk and couldn't give it back.
  void page.fillUp();
  await settle();
  // The damage leaves message '2' alone. The page returns '1', '3', the talk 'c' and the theme.
  // 'b' is lost too, but its deletion afterwards tells the page not to return it.
  fake.server.restore({ [TALKS]: JSON.stringify([talk('a', '2')]) }, 1);
  fake.server.write({ parts: true, data: { [`${TALKS}/b`]: null } });
  page.reconnect();
  await settle();
  expect(fake.server.data).toEqual({ [TALKS]: JSON.stringify([talks[0], talks[2]]), [THEME]: 'dark' });
  expect(page.store.snapshot()).toEqual(fake.server.data);

  // A backup from before the damage is restored.
  fake.server.restore({ [THEME]: 'light' });
  page.reconnect();
  await settle();
  expect([fake.server.data, page.store.snapshot()]).toEqual([{ [THEME]: 'light' }, { [THEME]: 'light' }]);
});

test('after any run of bad luck all pages and the server agree, every message is there once, and nobody’s last word is lost', async () => {
  const SHARED = 'ostrel_rd_bubble';
  // Each seed is one reproducible run, and it stands in the expectations so that a failure names
  // the run to repeat.
  for (let seed = 1; seed <= 200; seed++) {
    let state = seed;
    // A small generator that replays the same choices for a seed. Each call moves the state on, so
    // adding or reordering calls changes every later step. The state must not be zero, as it would
    // stay there; the product stays far below 2 to the 53rd, so the arithmetic is exact.
    const chance = (share: number) => (state = (state * 48271) % 2147483647) / 2147483647 < share;
    // The ids that must be on the server in the end. Every message added or deleted below has to
    // be entered here in the same step.
    const said = new Set(NINE);
    const seen = { id: 'seen', messages: ['a', 'b', 'c'].map((id) => ({ id, imageDataUrl: PICTURE })) };
    const fake = fakeServer({ [TALKS]: JSON.stringify([talk('talk', ...said), seen]) });
    // What a browser has no room for is lost with its page, and only then.
    const isTight = seed % 4 === 1;
    const [computer, tablet, app] = [browser(isTight ? 1500 : Infinity), browser(), phone()];
    const devices = [];
    // The phone app's server lets in its own page alone.
    const together = seed % 4 === 0 ? { app } : { computer, tablet, second_tab: computer };
    for (const [name, storage] of Object.entries(together)) {
      const page = await openPage(fake, storage);
      // Each device writes a key of its own, so its last word can be checked without a rival. It
      // is null until the first write, which is also what the store gives for a missing key.
      devices.push({ key: `ostrel_plugin_${name}`, storage, page, last: null as string | null });
    }
    for (let step = 0; step < 40; step++) {
      for (const device of devices) {
        if (chance(0.5)) {
          device.last = `${seed}.${step}`;
          device.page.store.setItem(device.key, device.last);
        }
        // All devices write this key, and which of them wins is left open. The end only asks that
        // everybody agrees on it.
        if (chance(0.2)) device.page.store.setItem(SHARED, `${device.key} ${step}`);
        if (chance(0.2)) {
          // Plug-ins write whole values, the page writes what it has of each history.
          const { store, parts } = device.page;
          const isPlugin = chance(0.3);
          const talks = JSON.parse((isPlugin ? store.getItem(TALKS) : parts.read(TALKS))!);
          const { messages } = talks[0];
          if (chance(0.3) && messages.length > 0) {
            // Removes the first or the last message. For a page without the full history the first
            // is the first that it has, so a deletion can hit the middle of what the server keeps.
            said.delete(messages.splice(chance(0.5) ? 0 : -1, 1)[0].id);
          } else {
            messages.push({ id: `${device.key} ${step}` });
            said.add(`${device.key} ${step}`);
          }
          // Changes the text of a message whose picture the page may not have, so that each such
          // save could cost the picture.
          if (chance(0.3)) talks[1].messages.at(-1).text = step;
          if (isPlugin) store.setItem(TALKS, JSON.stringify(talks));
          else parts.write(TALKS, talks);
        }
        if (chance(0.1)) device.page.hide();
        if (chance(0.05)) void device.page.fillUp();
        if (chance(0.05)) void device.page.parts.loadHistory(`${TALKS}/talk/messages`);
        if (chance(0.1) && fake.server.up) device.page.reconnect();
        // Pages with a tight storage are not closed, since what didn't fit would rightly be lost
        // and the expected ids would no longer hold.
        if (chance(0.12) && fake.server.up && !isTight) {
          device.page.close();
          // What the page had sent arrives before the next page has loaded.
          await vi.advanceTimersByTimeAsync(500);
          device.page = await openPage(fake, device.storage);
        }
      }
      if (chance(0.15)) fake.server.up = !fake.server.up;
      if (chance(0.1)) fake.server.losesAnswers = !fake.server.losesAnswers;
      if (chance(0.1)) fake.server.latency = chance(0.5) ? 5 : 80;
      await vi.advanceTimersByTimeAsync(chance(0.5) ? 100 : 1000);
    }
    // Ends the bad luck, so that what is still undelivered has a working server to go to. The
    // pages reconnect after this and not before.
    Object.assign(fake.server, { up: true, losesAnswers: false, latency: 5 });
    for (const { page } of devices) page.reconnect();
    await settle();
    // The phone app's page can't be blocked until a history is here.
    for (const { page } of devices) void page.fillUp();
    await settle();
    const [{ messages }, withPictures] = JSON.parse(fake.server.data[TALKS]!);
    // Compares ids and pictures but passes over the texts, which were changed at random.
    expect([seed, withPictures.messages]).toMatchObject([seed, seen.messages]);
    const stored: string[] = messages.map(({ id }: { id: string }) => id);
    // Sorted, because the order among messages of different devices depends on the run. A message
    // stored twice would make the list longer than the set.
    expect([seed, stored.toSorted()]).toEqual([seed, [...said].toSorted()]);
    const old = NINE.filter((id) => said.has(id));
    // For the first nine the order is fixed: those not deleted must stand at the front, as they
    // did at the start.
    expect([seed, stored.slice(0, old.length)]).toEqual([seed, old]);
    for (const { page, key, last } of devices) {
      expect([seed, page.store.snapshot()]).toEqual([seed, fake.server.data]);
      expect([seed, page.store.getItem(key)]).toEqual([seed, last]);
    }
  }
});
