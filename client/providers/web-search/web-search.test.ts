/*
 * Checks the web search from both ends: what a request carries to a service, and what becomes of
 * the reply. `have` puts settings into the shared `state`, `service.answer` sets the reply, and
 * `ask` sends the search through `requestSearch` to a fake service. A test then reads
 * `service.requests` or the outcome. Settings and recorded requests outlast a test, so both are
 * reset before each one.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { json, startFakeProvider, stream, type Answer, type FakeProvider } from '../../../test/fake-provider.ts';
import { fetchFrom } from '../../../test/provider-dialects.ts';
import { state } from '../../state/app-state.ts';
import { freshSettings, type Settings } from '../../state/settings/defaults.ts';
import { parseLooseSearchPayload } from './custom-service.ts';
import { requestSearch, type SearchFailure } from './request.ts';

vi.stubGlobal('location', new URL('file:///index.html'));

let service: FakeProvider;
beforeAll(async () => {
  service = await startFakeProvider();
  vi.stubGlobal('fetch', fetchFrom(service));
});
afterAll(() => service.close());

/**
 * Empties the list of requests in place, since the tests read their own request at index 0. Later
 * spreads win: `settings` overrides `ready`, which overrides the defaults.
 */
function have(settings: Partial<Settings> = {}) {
  service.requests.length = 0;
  const ready = {
    searchApiKey_tavily: ' t ',
    searchApiKey_custom: 'k"',
    searchCustomEndpoint: `${ADDRESSES.jina}/find`,
  };
  state.settings = { ...freshSettings(), ...ready, ...settings };
}
beforeEach(() => have());

/**
 * The default of 50 lies between the two limits: Tavily's requests are cut to 20, while a custom
 * service, with a limit of 100, is asked for all 50.
 */
const ask = (id: 'tavily' | 'custom', query = '雾港', maxResults = 50, depth = 'basic') =>
  requestSearch(id, query, { maxResults, depth });

test('Tavily’s maximum is respected, and its results are read', async () => {
  service.answer(
    json({
      answer: '多云',
      results: [{ title: '雾港天气', url: 'https://w.test', content: '多云', score: 1 }, { title: null }],
    }),
  );
  const items = [
    { title: '雾港天气', url: 'https://w.test', content: '多云', date: '' },
    { title: '', url: '', content: '', date: '' },
  ];
  expect(await ask('tavily', '雾港', 50, 'advanced')).toEqual({ ok: true, results: { answer: '多云', items } });
  expect(service.requests[0]).toMatchObject({
    path: '/search',
    headers: { authorization: 'Bearer t', 'content-type': 'application/json' },
    json: { query: '雾港', search_depth: 'advanced', max_results: 20, include_answer: true },
  });
});

/**
 * Each part would break a careless filling: the quotes and the backslash need JSON escapes, `$&`
 * would be expanded in a replacement string but not in a function's return value, and `{{count}}`
 * must stay, as inserted text isn't scanned again.
 */
const QUERY = '"雾\\港" $& {{count}}';
// In `{"size":{count}}` the placeholder takes one closing brace and the other ends the object,
// which gives `{"size":50}`. The last template has the query outside quotes, so the filled text is
// no JSON and the default body is sent.
test.each<[string, string, unknown]>([
  ['no template', '', { query: QUERY, count: 50 }],
  [
    'all three places',
    '{"q":"在 {{query}} 里","auth":{"key":"{key}"},"n":{{count}}}',
    { q: `在 ${QUERY} 里`, auth: { key: 'k"' }, n: 50 },
  ],
  [
    'single braces at the end of an object',
    '{"page":{"size":{count}},"q":"{query}"}',
    { page: { size: 50 }, q: QUERY },
  ],
  ['no JSON', '{"q":{{query}}}', { query: QUERY, count: 50 }],
])('the request body of a custom service: %s', async (_, searchCustomBody, body) => {
  have({ searchCustomBody });
  await ask('custom', QUERY);
  expect(service.requests[0]).toMatchObject({ path: '/find', json: body });
});

test.each([
  ['bearer', { authorization: 'Bearer k"' }],
  ['raw', { 'x-token': 'k"' }],
  ['x-api-key', { 'x-api-key': 'k"' }],
  ['none', {}],
])('the key is sent in the chosen header: %s', async (searchCustomAuth, expected) => {
  have({ searchCustomAuth, searchCustomAuthHeader: ' X-Token ' });
  await ask('custom');
  // Filtering by value finds the key under whatever name it was sent, so a second header with the
  // key would fail the test too.
  const sent = Object.entries(service.requests[0]!.headers).filter(([, value]) => String(value).includes('k"'));
  expect(Object.fromEntries(sent)).toEqual(expected);
});

/**
 * The blank `snippet` comes before `summary` in the list of names and has to be passed over.
 */
const HIT = { name: '雾港', link: 'https://w.test', snippet: ' ', summary: '多云', datePublished: '2024' };
const READ = [{ title: '雾港', url: 'https://w.test', content: '多云', date: '2024' }];
// A known place counts only if it holds at least one result, so the empty `results` doesn't end
// the search. Elsewhere three levels are searched: `a.b.c` is reached, `a.b.c.d` isn't.
test.each<[string, unknown, string, unknown[]]>([
  ['a well-known place', { results: [], data: { webPages: { value: [HIT, { id: 1 }, null] } } }, '', READ],
  ['the reply itself', [HIT], '', READ],
  ['three levels down', { a: { b: { c: [HIT] } } }, '', READ],
  ['too deep', { a: { b: { c: { d: [HIT] } } } }, '', []],
  ['the path of the user', { results: [{ title: '别的' }], pages: [{ found: [HIT] }] }, 'pages.0.found', READ],
  ['a path to an empty list', { results: [HIT], found: [] }, 'found', []],
  ['a path to nowhere', { results: [HIT] }, 'no.such', READ],
  ['no JSON', null, 'a.b', []],
])('results are found: %s', (_, reply, path, items) => {
  expect(parseLooseSearchPayload(reply, path).items).toEqual(items);
});

const QUOTA = expect.stringContaining('每月 1000 次') as string;
// In the last row the code makes the reply a refusal, but the status stays 200, as a code stands
// in only for a missing HTTP status. So there is no advice, and being below 300 makes it
// switchable, unlike 422.
test.each<[string, Answer, Partial<SearchFailure>]>([
  [
    'a used-up account',
    json({ detail: { error: 'none left' } }, 402),
    { status: 402, detail: 'none left', hint: QUOTA, switchable: true },
  ],
  ['a wrong key', json({ error: { message: 'bad key' } }, 401), { status: 401, detail: 'bad key', switchable: true }],
  [
    'a used-up plan',
    json({ detail: { error: 'This request exceeds your plan' } }, 432),
    { status: 432, detail: 'This request exceeds your plan', hint: QUOTA, switchable: true },
  ],
  [
    'an unknown parameter',
    json({ detail: ['depth'] }, 422),
    { status: 422, detail: '["depth"]', hint: '', switchable: false },
  ],
  [
    'the page of a guard',
    (_, response) => void response.writeHead(403).end('<html><title>Just a moment...</title><script>…'),
    { status: 403, detail: 'Just a moment...', switchable: true },
  ],
  [
    'a refusal with status 200',
    json({ code: ' 401', message: 'bad key' }),
    { status: 200, detail: 'bad key', hint: '', switchable: true },
  ],
])('a failure says what to do: %s', async (_, answer, expected) => {
  service.answer(answer);
  expect(await ask('tavily')).toMatchObject({ ok: false, reason: 'refused', ...expected });
});

const USED_UP = '搜索次数超出限制';
const FOREIGN = { title: '雾港', link: 'https://w.test' };
// A text as the last value is the detail of a refusal, a number the count of items in a success.
// Words decide before codes do: code 1 with 没有数据权限 is refused, because 数据 must be followed by the
// end, a space or punctuation to mean that nothing was found.
test.each<[string, unknown, unknown]>([
  ['a code of its own', { errCode: 3003, errMsg: USED_UP }, USED_UP],
  ['an empty list', { code: 10012, msg: USED_UP, data: [] }, USED_UP],
  ['an empty result', { reason: USED_UP, result: null, error_code: 10012 }, USED_UP],
  ['a message further in', { Response: { Error: { Code: 'LimitExceeded', Message: USED_UP } } }, USED_UP],
  ['a sign beside the message', { error: true, message: USED_UP }, USED_UP],
  ['a bare text', USED_UP, USED_UP],
  ['no words at all', { success: false, data: null }, '{"success":false,"data":null}'],
  ['missing rights', { code: 1, msg: '没有数据权限', data: [] }, '没有数据权限'],
  ['a plain success', { code: 0, msg: '请求成功', data: { list: [] } }, 0],
  ['no words about an empty list', { code: 200, msg: null, data: { webPages: { value: [] } } }, 0],
  ['words about having found nothing', { code: 250, msg: '没有找到相关结果，请换个词', data: null }, 0],
  ['an error that is none', { error: "Google hasn't returned any results for this query." }, 0],
  ['a warning beside results', { code: 206, message: '部分来源超时', webpages: [FOREIGN] }, 1],
  ['a warning beside an answer', { message: '部分来源超时', answer: '多云' }, 0],
])('with status 200, a refusal is told from an empty result: %s', async (_, reply, expected) => {
  service.answer(typeof reply === 'string' ? stream([reply], 'end', 'text/plain') : json(reply));
  const outcome = await ask('custom');
  expect(outcome.ok ? outcome.results.items.length : outcome.detail).toBe(expected);
  if (!outcome.ok) expect(outcome).toMatchObject({ reason: 'refused', switchable: true });
});
