/*
 * Runs recall from the user's words to the stored vectors, against a local provider that embeds by
 * counting words and a server held in memory. Each test opens a page with fresh modules, so what
 * outlives a page is just the server's buckets and the store's values that the test hands on.
 * Opening two pages in a row thus plays a reload. Besides the hits, the tests check which texts
 * were sent to the provider, since each text sent is paid for. A change of memory must be
 * announced through `changes.memory.call()`, or the finished update goes on being used.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type MemoryCore, emptyMemoryCore } from '../../../common/memory.ts';
import type { MemoryIndexWrite, VectorRecord } from '../../../common/protocol/memory.ts';
import { startFakeProvider, type FakeProvider, json, type Answer } from '../../../test/fake-provider.ts';
import { message } from '../../../test/messages.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { fullDate } from '../../base/days.ts';
import type { RecallQuery } from '../../chat/services.ts';
import type { Conversation } from '../../state/records.ts';
import type { RecallHit } from './recall.ts';

let provider: FakeProvider;
beforeAll(async () => void (provider = await startFakeProvider()));
afterAll(() => provider.close());

const STORE_KEY = 'ostrel_memory_vectors';
/**
 * A function, since the provider's address is known only after `beforeAll`. It must give the same
 * string as `embeddingFingerprint` does for the entry that `openPage` sets up, or the tests look
 * into a bucket that no page writes to.
 */
const FINGERPRINT = (model: string) => `direct|p|${model}|${provider.url}/v1|int8q1`;

/** What a request comes to when the server takes too long. */
const tooSlow = () => Promise.reject(new DOMException('', 'TimeoutError'));

/** The server's side: buckets by fingerprint. `status`: what it answers to writes. */
const server = {
  isThere: true,
  /** What comes in place of the server's answer to this request, if anything does. */
  instead: (_url: string): Promise<Response> | null => null,
  /** An older server, which knows no parts of a bucket, and says nothing of an empty one. */
  isPlain: false,
  status: 200,
  buckets: new Map<string, Map<string, VectorRecord>>(),
  builds: new Map<string, string>(),
};

/**
 * Answers reads and writes of a bucket; a request without a body is a read. Writes change the
 * bucket in place, so a test can look at `server.buckets` afterwards.
 */
function answerAsServer(url: string, body: MemoryIndexWrite | null): { status: number; reply: object } {
  const { pathname, searchParams } = new URL(url, 'http://page');
  const step = pathname.split('/').at(-1);
  // This JSON 404 counts as the answer that the server has no memory, and so makes the page use
  // its store. A 404 with an HTML page, as from the proxy in a test below, must not do so.
  if (!server.isThere) return { status: 404, reply: {} };
  if (step === 'status') return { status: 200, reply: { ok: true } };
  if (step === 'core') return { status: 200, reply: { ok: true } };
  const { fingerprint = searchParams.get('fingerprint')!, buildId, ids = [], items = [] } = body ?? {};
  const bucket = server.buckets.get(fingerprint) ?? new Map<string, VectorRecord>();
  server.buckets.set(fingerprint, bucket);
  // The dimensions come from the first record: one byte per number, so a vector of the four
  // subjects gives 4. An empty bucket gives 0, at which the page asks the provider for a trial
  // vector.
  const dims = atob(bucket.values().next().value?.v ?? '').length;
  if (!body && server.isPlain)
    return { status: 200, reply: { ok: true, ...(dims > 0 && { dims, items: Object.fromEntries(bucket) }) } };
  if (!body) {
    // Pages go by id: sorted, then those strictly after `after`, up to `limit`. `last` is where
    // the next page begins, and null once nothing is left.
    const [after, limit] = [searchParams.get('after')!, Number(searchParams.get('limit'))];
    const rows = [...bucket].sort(([one], [other]) => (one < other ? -1 : 1)).filter(([id]) => id > after);
    const items = Object.fromEntries(rows.slice(0, limit));
    const last = Object.keys(items).at(-1) ?? null;
    return { status: 200, reply: { ok: true, fingerprint, dims, items, last } };
  }

  // Comes after the reads, so that with `status` at 500 writes fail while the bucket can still be
  // read.
  if (server.status !== 200) return { status: server.status, reply: {} };
  // Each `begin` makes a new build id and so ends the one before: a page that still writes with id
  // 1 after another has begun gets 409. Ids are compared as strings, so any text that a test sets
  // here works, too.
  if (step === 'begin') server.builds.set(fingerprint, String(Number(server.builds.get(fingerprint) ?? 0) + 1));
  else if (buildId && buildId !== server.builds.get(fingerprint)) return { status: 409, reply: {} };
  // The order matters within a request: clear, then delete, then add, so an id that is both
  // deleted and added stays.
  if (step === 'reset') bucket.clear();
  for (const id of ids) bucket.delete(id);
  for (const { id, h, v } of items) bucket.set(id, { h, v });
  return { status: 200, reply: { ok: true, buildId: server.builds.get(fingerprint) } };
}

// Changes the one `server` object in place, because `answerAsServer` and the stubbed `fetch` refer
// to it.
beforeEach(() => {
  Object.assign(server, {
    isThere: true,
    instead: () => null,
    isPlain: false,
    status: 200,
    buckets: new Map(),
    builds: new Map(),
  });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.stubGlobal('location', new URL('file:///index.html'));
  // Kept before the stub takes its place: requests to the provider are real ones over HTTP, and
  // calling the global `fetch` inside the stub would call the stub again.
  const send = globalThis.fetch;
  vi.stubGlobal('fetch', async (address: string, options?: RequestInit) => {
    if (!address.startsWith('/api/')) return send(address, options);
    // Asked first, so a replaced answer leaves the buckets and builds as they are.
    const other = server.instead(address);
    if (other) return other;
    const { status, reply } = answerAsServer(address, options?.body ? JSON.parse(String(options.body)) : null);
    return new Response(JSON.stringify(reply), { status });
  });
  provider.answer(speaks({ embed }));
});
// Puts the real `fetch` back; otherwise the next `beforeEach` would wrap the stub of the last
// test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * The order gives the places in the vector: `猫和海` becomes [1, 1, 0, 0]. A text that names none of
 * them is all zeros and is not found by any query.
 */
const SUBJECTS = ['猫', '海', '茶', '雪'];

/** A stand-in for a model: texts are alike by the subjects that they name. */
const embed = (text: string) => SUBJECTS.map((subject) => text.split(subject).length - 1);

/** An answer that waits until it is given. */
function heldBack(answer: Answer) {
  // Promise executors run at once, so both functions are the real ones by the time this returns.
  // `asked` resolves when the request has arrived, which lets a test change things while the page
  // is certainly waiting.
  let [give, arrive] = [() => {}, () => {}];
  const given = new Promise<void>((resolve) => (give = resolve));
  const asked = new Promise<void>((resolve) => (arrive = resolve));
  const held: Answer = async (request, response) => {
    arrive();
    await given;
    await answer(request, response);
  };
  return { held, asked, give };
}

/** What the provider has embedded since the last call. */
function embedded(): string[] {
  // `splice(0)` empties the list as it reads it, so each call reports only what came after the
  // last one. Requests of other kinds, such as reranking, are dropped with it.
  return provider.requests
    .splice(0)
    .flatMap(({ path, json: body }) => (path.endsWith('/embeddings') ? body.input : []));
}

interface Records {
  memory?: Partial<MemoryCore>;
  conversations?: Conversation[];
  stored?: Record<string, unknown>;
  model?: string;
}

/** A page that has just been loaded. */
async function openPage({ memory = {}, conversations = [], stored = {}, model = 'm' }: Records = {}) {
  // Makes the imports below load anew, and with them the module variables `index`, `update` and
  // the prefetched lookups. For the same reason `recall.ts` can be imported only as a type at the
  // top.
  vi.resetModules();
  // `test/page-setup.ts` puts it there.
  const store =
    (await import('../../platform/store/index.ts')) as object as typeof import('../../../test/memory-store.ts');
  store.emptyStore(stored);
  const { state } = await import('../../state/app-state.ts');
  const { changes } = await import('../../state/changes.ts');
  // The model's name is part of the fingerprint, so choosing another one leads to another bucket.
  // The rerank entry stays out of use until a test sets `defaultRerankProviderId`.
  const choose = (name: string) => {
    const entry = { id: 'p', name: '', apiFormat: '', baseUrl: `${provider.url}/v1`, model: name };
    Object.assign(state.settings, {
      embeddingProviders: [entry],
      rerankProviders: [entry],
      defaultEmbeddingProviderId: 'p',
      chatProviderKeys: { p: 'sk' },
    });
  };
  choose(model);
  state.memoryCore = { ...emptyMemoryCore(), ...memory };
  state.conversations = conversations;
  const recall = await import('./recall.ts');
  // Forgets what earlier pages have sent, so `embedded` counts for this page alone.
  provider.requests.length = 0;
  return { state, changes, choose, store, ...recall };
}

const ask = (text: string): RecallQuery => ({ text, conversation: null });
/**
 * Keeps null apart from an empty list: null means that the search couldn't be made, an empty list
 * that nothing is alike.
 */
const textsOf = (hits: readonly RecallHit[] | null) => hits?.map(({ item }) => item.text) ?? null;
const said = (...texts: string[]): Conversation => ({
  id: 'c',
  title: '阳台',
  botName: '小灯',
  messages: texts.map((text, at) => message(`m${at}`, at % 2 ? 'ai' : 'user', { text })),
});

test('memories and messages are found by their meaning, and paid for once', async () => {
  const memory = { promise: ['一起去看海'], preference: ['爱喝茶', '养了一只猫'] };
  const conversations = [said('我的猫会开门', '猫真聪明')];
  const page = await openPage({ memory, conversations });
  // All three name the cat once and score alike, so the order is that of the index, which the
  // stable sort keeps: memories first, then messages from the newest. The memory about the sea
  // scores 0 and is left out.
  expect(textsOf(await page.recallMemoriesByVector(ask('猫')))).toEqual([
    '养了一只猫',
    '[阳台] 小灯：猫真聪明',
    '[阳台] 用户：我的猫会开门',
  ]);

  // Another name or title is no reason to pay again; other words are.
  Object.assign(conversations[0]!, { title: '晚上', botName: '阿雾' });
  // The one change that alters the item's hash, so its vector alone is made again. The other text
  // embedded is the query.
  conversations[0]!.messages[0]!.text = '我的猫会开窗';
  const reopened = await openPage({ memory, conversations });
  expect(textsOf(await reopened.recallMemoriesByVector(ask('猫')))).toContain('[晚上] 阿雾：猫真聪明');
  expect(embedded()).toEqual(['[晚上] 用户：我的猫会开窗', '猫']);
});

test('the prompt gets memories, however many messages are closer', async () => {
  const memory = { promise: ['看海', '猫和海'] };
  // Thirty messages that equal the query would fill all 24 places if they were counted before
  // messages are left out.
  const page = await openPage({ memory, conversations: [said(...Array(30).fill('猫'))] });
  void page.prefetchMemoryVectorRecall(ask(' 猫 '));
  await expect.poll(() => textsOf(page.getPrefetchedMemoryRecall(ask('猫')))).toEqual(['猫和海']);
  // [1, 0, 0, 0] against [1, 1, 0, 0] gives 1/√2, about 0.707. It is only close to that, since the
  // vectors are rounded to bytes.
  expect(page.getMemoryVectorScoreMap(ask('猫'))?.get('猫和海')).toBeCloseTo(Math.SQRT1_2, 2);
  expect(page.getPrefetchedMemoryRecall(ask('海'))).toBeNull();
});

test('a deleted memory is not found again', async () => {
  const page = await openPage({ memory: { promise: ['猫', '猫和海'] } });
  const found = () => textsOf(page.getPrefetchedMemoryRecall(ask('猫')));
  void page.prefetchMemoryVectorRecall(ask('猫'));
  await expect.poll(found).toHaveLength(2);

  // One memory is deleted before and one while the words are looked up.
  const forget = (promise: string[]) => {
    page.state.memoryCore = { ...page.state.memoryCore, promise };
    page.changes.memory.call();
  };
  forget(['猫和海', '猫和茶']);
  expect(found()).toBeNull();
  const { held, asked, give } = heldBack(speaks({ embed }));
  // The first request embeds the new memory and is answered at once; the second embeds the query
  // and waits. The index has thus been read with `猫和海` still in it when that memory is deleted.
  provider.answer(speaks({ embed }), held);
  void page.prefetchMemoryVectorRecall(ask('猫'));
  await asked;
  forget(['猫和茶']);
  give();
  // The comparison still meets the vector of `猫和海`; `stillThere` drops the hit, as its id is no
  // longer among the memories.
  await expect.poll(found).toEqual(['猫和茶']);
});

test('what the rerank model chooses comes first', async () => {
  // Lengths 1 to 14. The vectors prefer the short texts, the rerank model below the long ones, so
  // the two orders can be told apart.
  const promise = Array.from({ length: 14 }, (_, at) => `猫${'海'.repeat(at)}`);
  const page = await openPage({ memory: { promise } });
  page.state.settings.defaultRerankProviderId = 'p';
  provider.answer(speaks({ embed, score: (text) => text.length / 100 }));
  const hits = (await page.recallMemoriesByVector(ask('猫')))!;
  // The model chooses 12, of lengths 14 down to 3. The two left over follow in the vectors' order,
  // 1 before 2.
  expect(hits.map(({ item }) => item.text.length)).toEqual([14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 1, 2]);
  // The lowest chosen score is 0.03. The text of length 1 gets 0.03 - (1 - 1) = 0.03, and that of
  // length 2 gets 0.03 - (1 - 0.71), about -0.26, so the scores never rise.
  expect(hits.map(({ score }) => score)).toEqual(hits.map(({ score }) => score).sort((a, b) => b - a));
  expect(await page.rerankMemoryTexts(ask('猫'), ['猫', '猫海'])).toEqual([1, 0]);

  // Until the rerank model has chosen, the prompt goes by the vectors.
  const first = () => page.getPrefetchedMemoryRecall(ask('猫'))?.[0]?.item.text.length;
  const { held, asked, give } = heldBack(speaks({ score: (text) => text.length / 100 }));
  // The index is already built, so the first request embeds the query and the second, held back,
  // is the reranking.
  provider.answer(speaks({ embed }), held);
  void page.prefetchMemoryVectorRecall(ask('猫'));
  await asked;
  expect(first()).toBe(1);
  give();
  await expect.poll(first).toBe(14);
});

test('the steps of a task, each of which adds messages, recall once', async () => {
  const conversations = [said('猫')];
  const page = await openPage({ memory: { promise: ['猫', '海'] }, conversations });
  /** Takes a turn's step, and returns how often the query was embedded, without the messages. */
  const step = async (fails = false) => {
    provider.answer(fails ? json({ error: { message: 'rate limited' } }, 429) : speaks({ embed }));
    page.changes.conversations.call();
    await page.prefetchMemoryVectorRecall(ask('猫呢'));
    // The query differs from every memory and message, so the texts that the index itself embeds
    // can be told from it. A request that the provider refuses counts as well.
    return embedded().filter((text) => text === '猫呢').length;
  };
  // A change of conversations brings the index up to date but leaves the prefetched hits in use; a
  // change of memory, below, makes them be looked up again.
  expect([await step(), await step()]).toEqual([1, 0]);
  page.changes.memory.call();
  expect([await step(true), await step(true)], 'a provider that has just failed').toEqual([1, 0]);
});

test('a text for which the model has no numbers keeps no other from being found', async () => {
  const page = await openPage({ memory: { promise: ['猫坏', '猫', '海'] } });
  provider.answer(speaks({ embed: (text) => embed(text).map((count) => (text.includes('坏') ? NaN : count)) }));
  expect(textsOf(await page.recallMemoriesByVector(ask('猫')))).toEqual(['猫']);
  embedded();
  page.changes.memory.call();
  await page.recallMemoriesByVector(ask('猫'));
  // This is the query alone. The text without numbers was stored as zeros under its hash, so it
  // doesn't count as missing.
  expect(embedded()).toEqual(['猫']);
});

test('one text that the provider refuses and its small batches cost the others nothing', async () => {
  // Put among the others rather than at the end, so that the batch it spoils also holds good
  // texts.
  const promise = Array.from({ length: 40 }, (_, at) => `猫${at}`).toSpliced(7, 0, '猫坏');
  const refusal = json({ error: { message: 'input too large' } }, 400);
  const isTooMuch = (input: string[]) =>
    input.length > 10 || input.some((text) => text.includes('坏') || text.length > 2000);
  provider.answer((request, response) =>
    (isTooMuch([request.json.input].flat()) ? refusal : speaks({ embed }))(request, response),
  );
  const page = await openPage({ memory: { promise: [...promise, '猫'.repeat(9000)] } });
  // The 40 numbered texts and the long one, which must have been sent with 2000 characters at most
  // to be accepted. The default of 24 hits would hide a loss.
  expect(await page.recallMemoriesByVector(ask('猫'), { topK: 99 })).toHaveLength(41);

  embedded();
  page.changes.memory.call();
  await page.recallMemoriesByVector(ask('猫'));
  expect(embedded()).toEqual(['猫']);
});

test('of a long life the oldest days go without vectors, and each new one costs one', async () => {
  const days = Array.from({ length: 3002 }, (_, at) => ({
    ...{ conversationId: 'c', conversationTitle: '', timestamp: '', essences: [] },
    date: fullDate(new Date(2018, 0, 1 + at)),
    content: `第${at}天`,
  }));
  // Exactly as many days as the server's index holds, so each further item pushes out the oldest
  // day.
  const page = await openPage({ memory: { diary: days.slice(0, 3000) } });
  const paidFor = async (memory: Partial<MemoryCore>) => {
    page.state.memoryCore = { ...page.state.memoryCore, ...memory };
    page.changes.memory.call();
    embedded();
    await page.recallMemoriesByVector(ask('猫'));
    return embedded();
  };
  await paidFor({});
  // Earlier versions kept the first days, and had no room for anything newer.
  expect(await paidFor({ diary: days.slice(0, 3001), preference: ['对芒果过敏'] })).toEqual([
    '对芒果过敏',
    '第3000天',
    '猫',
  ]);
  expect(await paidFor({ diary: days })).toEqual(['第3001天', '猫']);
  const stored = server.buckets.get(FINGERPRINT('m'))!;
  const hasDay = (at: number) => stored.has(`diary:c|${days[at]!.date}`);
  // 3002 days and one preference are 3003 items for 3000 places: days 0, 1 and 2 go, and day 3 is
  // the oldest that stays.
  expect([stored.size, hasDay(2), hasDay(3)]).toEqual([3000, false, true]);
});

test('a wrong answer of the provider spoils nothing, and a model that has really changed is indexed anew', async () => {
  const memory = { promise: ['猫', '海'] };
  const page = await openPage({ memory });
  await page.recallMemoriesByVector(ask('猫'));
  const stored = () => [...server.buckets.get(FINGERPRINT('m'))!.values()].map(({ v }) => atob(v).length);

  const right = speaks({ embed });
  const longer = speaks({ embed: (text) => [...embed(text), 1] });
  const wrong = [longer, speaks({ embed: () => [NaN, 1, 1, 1] }), json({ data: [] })];
  for (const answer of wrong) {
    // Only the query is embedded here, so it gets the wrong answer; the last answer given serves
    // all later requests. For the longer vector, the next recall first asks for a trial vector,
    // finds 4 numbers again and keeps the index.
    provider.answer(answer, right);
    expect(await page.recallMemoriesByVector(ask('猫'))).toBeNull();
    expect(textsOf(await page.recallMemoriesByVector(ask('猫')))).toEqual(['猫']);
  }
  expect(stored()).toEqual([4, 4]);

  provider.answer(longer);
  expect(await page.recallMemoriesByVector(ask('猫'))).toBeNull();
  // The trial vector now has 5 numbers, so the bucket is cleared and both memories are embedded
  // again. The fifth number is 1 in every text, so even `海` has something in common with the
  // query: 1/(√2 · √2) = 0.5.
  expect(textsOf(await page.recallMemoriesByVector(ask('猫')))).toEqual(['猫', '海']);
  expect(stored()).toEqual([5, 5]);
});

test('each model keeps its own vectors, also when it is changed in the middle of a request', async () => {
  const page = await openPage({ memory: { promise: ['猫'] } });
  await page.recallMemoriesByVector(ask('猫'));

  page.choose('other');
  // The bucket of the other model is empty, so its first request is the one for the trial vector.
  // The page goes back to the first model before the answer arrives.
  provider.answer(async (request, response) => {
    page.choose('m');
    await speaks({ embed: () => [1, 1] })(request, response);
  });
  expect(await page.recallMemoriesByVector(ask('猫'))).toBeNull();
  provider.answer(speaks({ embed }));
  embedded();
  expect(textsOf(await page.recallMemoriesByVector(ask('猫')))).toEqual(['猫']);
  // Only the query: the vectors of the first model have stayed as they were.
  expect(embedded()).toEqual(['猫']);
});

test('without the server the store keeps the vectors, until they can move there', async () => {
  const memory = { promise: ['猫'], preference: ['海'] };
  server.isThere = false;
  const page = await openPage({ memory });
  expect(textsOf(await page.recallMemoriesByVector(ask('猫')))).toEqual(['猫']);
  const copy = page.store.values.get(STORE_KEY)!;
  expect(JSON.parse(copy)).toMatchObject({ fingerprint: FINGERPRINT('m'), dims: 4 });

  server.isThere = true;
  const moved = await openPage({ memory, stored: { [STORE_KEY]: copy } });
  expect(textsOf(await moved.recallMemoriesByVector(ask('猫')))).toEqual(['猫']);
  // The empty bucket costs one trial vector, whose length must equal that of the store's copy
  // before its vectors are moved. The memories themselves aren't sent.
  expect(embedded()).toEqual(['向量索引重建校验', '猫']);
  expect([server.buckets.get(FINGERPRINT('m'))!.size, moved.store.values.get(STORE_KEY)]).toEqual([2, undefined]);

  // The provider fails for a while.
  const add = (text: string) => {
    moved.state.memoryCore = { ...moved.state.memoryCore, motivation: [text] };
    moved.changes.memory.call();
    return moved.recallMemoriesByVector(ask('雪'));
  };
  server.status = 500;
  expect(textsOf(await add('雪'))).toEqual(['雪']);
  // The failed write sends the whole index to the store, and the update goes on, so the new memory
  // is found all the same.
  expect(moved.store.values.get(STORE_KEY)).toContain('motivation:');
  server.status = 200;
  // Drops the index that had turned to the store. The next update reads the server's two vectors
  // and adds the third from the copy.
  moved.store.serverReached.call(true);
  embedded();
  expect(textsOf(await moved.recallMemoriesByVector(ask('雪')))).toEqual(['雪']);
  // The new memory has the same text as the query, so paying for it again would show here as a
  // second entry.
  expect(embedded()).toEqual(['雪']);
  expect([server.buckets.get(FINGERPRINT('m'))!.size, moved.store.values.get(STORE_KEY)]).toEqual([3, undefined]);
});

// In the second case the pattern matches only once `after` holds an id: the first page of the
// bucket arrives and the next doesn't. Going on with such a part would embed the rest again.
test.each<[string, instead: (typeof server)['instead']]>([
  ['is slow', tooSlow],
  ['is slow in the middle of the index', (url) => (/after=\w/.test(url) ? tooSlow() : null)],
  ['starts again behind a proxy', async () => new Response('<h1>Not found</h1>', { status: 404 })],
  ['fails', async () => Response.json({ ok: false }, { status: 500 })],
])('while the server %s, no vector is paid for again', async (_, instead) => {
  const records = { memory: { promise: ['猫', '海'] }, conversations: [said('我的猫会开门')] };
  await (await openPage(records)).recallMemoriesByVector(ask('猫'));
  // A copy, since the bucket itself would change along with any wrong write.
  const stored = new Map(server.buckets.get(FINGERPRINT('m')));

  const page = await openPage(records);
  server.instead = instead;
  // Asked twice because a failed update counts as outdated: the second call tries to read the
  // index again instead of sharing the failure.
  expect([await page.recallMemoriesByVector(ask('猫')), await page.recallMemoriesByVector(ask('猫'))]).toEqual([
    null,
    null,
  ]);
  expect(embedded()).toEqual([]);
  server.instead = () => null;
  expect(textsOf(await page.recallMemoriesByVector(ask('猫')))).toEqual(['猫', '[阳台] 用户：我的猫会开门']);
  expect(embedded()).toEqual(['猫']);
  // The store must stay empty, too: a page that had turned to it would have begun an index without
  // the server's vectors.
  expect([server.buckets.get(FINGERPRINT('m')), page.store.values.get(STORE_KEY)]).toEqual([stored, undefined]);
});

test('what the page lacks only because the server is slow keeps its vectors, and what is deleted loses them', async () => {
  const memory = { promise: ['猫', '海'] };
  await (await openPage({ memory })).recallMemoriesByVector(ask('猫'));
  const page = await openPage();
  const stored = async () => {
    page.changes.memory.call();
    await page.recallMemoriesByVector(ask('猫'));
    return server.buckets.get(FINGERPRINT('m'))!.size;
  };
  // Only the memory's own request is slow, while the index can be read. Without the memory, the
  // page can't tell deleted items from ones not yet received, so it deletes no vectors.
  server.instead = (url) => (url.includes('/core') ? tooSlow() : null);
  expect(await stored()).toBe(2);
  server.instead = () => null;
  // Now the server has answered that there is no memory, so both vectors go. The deletions are
  // saved although no text is embedded.
  expect(await stored()).toBe(0);
});

test('when another page builds the same index, this one goes on with what that page has written', async () => {
  const memory = { promise: ['猫'] };
  const page = await openPage({ memory });
  provider.answer(speaks({ embed }), async (request, response) => {
    // The page began its build when it saved the memory, so the write that follows this request
    // carries an outdated id and gets 409.
    if (request.json.input[0] === '[阳台] 小灯：猫二') server.builds.set(FINGERPRINT('m'), 'another');
    await speaks({ embed })(request, response);
  });
  page.state.conversations = [said('猫一', '猫二')];
  expect(await page.recallMemoriesByVector(ask('猫'))).toBeNull();
  // The memory is already in the bucket, so this time the build begins only after the messages are
  // embedded, and its id is the latest one.
  expect(await page.recallMemoriesByVector(ask('猫'))).toHaveLength(3);
  expect(page.store.values.get(STORE_KEY)).toBeUndefined();
});

test('a server that sends a bucket as a whole keeps the vectors, too', async () => {
  server.isPlain = true;
  const memory = { promise: ['猫', '海'] };
  // The first page pays for the trial vector, both memories and the query; the second finds the
  // vectors in the bucket and pays for the query alone.
  for (const paidFor of [['向量索引重建校验', '猫', '海', '猫'], ['猫']]) {
    const page = await openPage({ memory });
    expect(textsOf(await page.recallMemoriesByVector(ask('猫')))).toEqual(['猫']);
    expect(embedded()).toEqual(paidFor);
  }
});

test('a chat model indexes without any request', async () => {
  const page = await openPage({ memory: { promise: ['周末去看海', '养了一只猫'] } });
  Object.assign(page.state.settings, {
    chatProviders: page.state.settings.embeddingProviders,
    defaultChatModel: { providerId: 'p', model: 'chat' },
    defaultEmbeddingProviderId: 'chat:',
  });
  // The two texts share characters such as `看海`, while the other memory has none in common with
  // the query.
  expect(textsOf(await page.recallMemoriesByVector(ask('去看海吧')))).toEqual(['周末去看海']);
  expect(provider.requests).toEqual([]);
  page.state.settings.defaultEmbeddingProviderId = '';
  expect(await page.recallMemoriesByVector(ask('去看海吧'))).toBeNull();
});
