/*
 * Runs searches against pretend services and checks the wording that comes back. A test queues its
 * answers in the order of the requests: the first goes to Tavily, the second, if there is one, to
 * the custom service. Both take their keys from `state.settings`, which is renewed before each
 * test. The last test calls `formatSearchResult` directly and needs no service.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { type Answer, json, silence, stream } from '../../../test/fake-provider.ts';
import { fakeVendors } from '../../../test/fake-vendors.ts';
import { state } from '../../state/app-state.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { formatSearchResult, webSearchQuery } from './web-search.ts';

vi.stubGlobal('location', new URL('file:///index.html'));
const service = fakeVendors();

beforeEach(() => {
  // One of the tests overwrites a key in place, so the settings have to be new each time. Both
  // services have a key here, which makes a switch possible.
  state.settings = {
    ...freshSettings(),
    tavilySearchEnabled: true,
    searchApiKey_tavily: 't',
    searchApiKey_custom: 'c',
    searchCustomEndpoint: `${ADDRESSES.jina}/find`,
  };
});

const search = (signal = new AbortController().signal) => webSearchQuery('雾港', signal);
const refuses = (status: number, error = 'no') => json({ error }, status);
/**
 * Closes the connection without an answer, so this failure has no HTTP status.
 */
const hangsUp: Answer = (_, response) => void response.destroy();
const loginPage = stream(['<form>房间号</form>'], 'end', 'text/html');
const finds = json({ results: [{ title: '雾港', url: 'https://a.test' }] });

test.each([
  ['a used-up account', refuses(402), '额度用完了'],
  ['a used-up plan', refuses(432), '额度用完了'],
  ['a reached spending limit', refuses(433), '额度用完了'],
  ['too many requests', refuses(429), '额度用完了'],
  ['a wrong key', refuses(401), '用不了'],
  ['a refusal with status 200', json({ errCode: 3003, errMsg: '搜索次数超出限制' }), '用不了'],
  ['a broken connection', hangsUp, '连不上'],
  ['a hotel’s login page', loginPage, '连不上'],
])('after %s, the other service is asked, and the result says so', async (_, failure, reason) => {
  service.answer(failure, finds);
  const { ok, text } = await search();
  expect([ok, text.split('\n').slice(0, 2)]).toEqual([
    true,
    [`（Tavily ${reason}，这次改用了 自定义）`, '搜索「雾港」的结果（自定义）：'],
  ]);
});

test('when both fail, the reasons of both are told', async () => {
  service.answer(refuses(403), refuses(500, 'down'));
  expect(await search()).toMatchObject({
    ok: false,
    text: `Tavily 搜索失败（HTTP 403）（Key 无效或没有权限，检查一下填的 Key）：no
改用 自定义 也不行：自定义 搜索失败（HTTP 500）：down`,
  });
});

test.each([
  ['a question that the service doesn’t take', refuses(400), {}, /^Tavily 搜索失败（HTTP 400）：no$/],
  ['no other service with a key', refuses(402), { searchApiKey_custom: ' ' }, /^Tavily 搜索失败（HTTP 402）（额度用完/],
])('nobody else is asked after %s', async (_, failure, settings, text) => {
  // A key that is only a blank counts as none.
  Object.assign(state.settings, settings);
  service.answer(failure);
  expect(await search()).toMatchObject({ ok: false, text: expect.stringMatching(text) });
  expect(service.requests).toHaveLength(1);
});

test('the user’s stop ends the request, and no other follows', async () => {
  const stop = new AbortController();
  service.answer(silence);
  const result = search(stop.signal);
  // The stop has to come while the request is under way; an earlier one could end the search
  // before anything was sent.
  await vi.waitUntil(() => service.requests.length === 1);
  stop.abort();
  expect(await result).toMatchObject({ ok: false });
  // The server may notice the closed connection later than the search returns, hence the wait.
  await vi.waitUntil(() => service.requests[0]!.abandoned);
  expect(service.requests).toHaveLength(1);
});

test('each hit has five lines, whatever it lacks and however it is written', () => {
  const whole = {
    title: ' 雾\n港 ',
    url: ' https://a.test ',
    content: `多  云\n${'。'.repeat(600)}`,
    date: '2026-12-24',
  };
  const bare = { title: '', url: '', content: ' ', date: '' };
  // Content is cut to 500 characters: the two words with their blanks take 4, which leaves 496 of
  // the 600 full stops. The empty date and content of the second hit stay as empty lines.
  expect(formatSearchResult('天气', { answer: ' 多云 ', items: [whole, bare] }, 'Tavily').split('\n')).toEqual([
    '（搜索摘要）多云',
    '',
    '搜索「天气」的结果（Tavily）：',
    '',
    '1. 雾 港',
    '   https://a.test',
    '   （2026-12-24）',
    `   多 云 ${'。'.repeat(496)}`,
    '',
    '2. （无标题）',
    '   （没有网址）',
    '',
    '',
  ]);
  expect(formatSearchResult('天气', { answer: '多云', items: [] }, '')).toMatch(/^（搜索摘要）多云\n\n没有搜到结果。/);
  // Each hit takes about 546 characters with its line breaks, so 20 of them go far beyond 6000.
  const long = formatSearchResult('天气', { answer: '', items: Array(20).fill(whole) }, '');
  expect(long.slice(6000)).toBe('\n…（结果更长，已截断）');
});
