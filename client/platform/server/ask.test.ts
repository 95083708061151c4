import { afterEach, expect, test, vi } from 'vitest';
import { turnedAway } from './admission.ts';
import { askServer } from './ask.ts';
import { lookForServer, noteConnection, signOfLife } from './contact.ts';

afterEach(() => void vi.unstubAllGlobals());

const answers = (send: (url: string, request: RequestInit) => Promise<Response>) => vi.stubGlobal('fetch', vi.fn(send));

const brokenOff = new ReadableStream({ start: (stream) => stream.error(new TypeError('network error')) });
const silence = (_: string, { signal }: RequestInit) =>
  new Promise<Response>((_done, fail) => signal!.addEventListener('abort', () => fail(signal!.reason)));

test.each([
  ['no server', async () => Promise.reject(new TypeError('Failed to fetch')), 'LOCAL_SERVER_UNREACHABLE'],
  ['half an answer', async () => new Response(brokenOff), 'LOCAL_SERVER_UNREACHABLE'],
  ['silence', silence, 'REQUEST_TIMEOUT'],
])('of %s, the user reads in their own language', async (_, send, code) => {
  answers(send);
  const answer = askServer('/api/skills', { signal: AbortSignal.timeout(10) });
  await expect(answer).rejects.toMatchObject({ code, message: '本机服务没有回应，可能已经停止' });
});

test.each([
  ['a refusal', Response.json({ ok: false, message: '不行' }, { status: 403 }), '不行', 1],
  ['a failure without a reason', new Response('', { status: 502 }), 'HTTP 502', 0],
  ['a proxy’s page', new Response('<html>'), '本机服务没有返回有效内容', 0],
])('%s is an answer with a reason', async (_, response, message, refusals) => {
  const refused = vi.fn();
  turnedAway.add(refused);
  answers(async () => response);
  expect(await askServer('/api/skills')).toEqual({ ok: false, message });
  expect(refused).toHaveBeenCalledTimes(refusals);
});

test('a caller who has stopped the request hears of the stop', async () => {
  answers(silence);
  const stop = new AbortController();
  const answer = askServer('/api/skills', { signal: stop.signal });
  stop.abort();
  await expect(answer).rejects.toMatchObject({ name: 'AbortError' });
});

test('an outage ends what the server can’t have heard, also right after the page’s start, but not what it may work on', async () => {
  answers(async (url, request) => {
    if (url.endsWith('/api/auth/status')) throw new TypeError('Failed to fetch');
    return silence(url, request);
  });
  const stop = new AbortController();
  const unheard = askServer('/api/skills', { signal: stop.signal });
  unheard.catch(() => {});
  await lookForServer();
  await expect(unheard).rejects.toMatchObject({ code: 'LOCAL_SERVER_UNREACHABLE' });

  const heard = askServer('/api/skills', { signal: stop.signal });
  heard.catch(() => {});
  signOfLife.call({ type: 'alive', version: '', page: '', answering: [] });
  await lookForServer();
  stop.abort();
  await expect(heard).rejects.toMatchObject({ name: 'AbortError' });
  noteConnection(true);
});
