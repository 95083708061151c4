/*
 * Runs fetchMarketIndex against a stubbed fetch and checks which sources are asked, in what order,
 * and what marketIndex holds afterwards. Each test fills hosts with answers by the first label of
 * the host name, and the stub records every request in asked. The module under test keeps its
 * state between tests, so the address of the user's own is cleared before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { customIndexUrl, fetchMarketIndex, marketIndex, saveIndexUrl } from './index.ts';

// The empty mirror stands for a base without an address: it has to drop out of the list and not be
// requested.
vi.mock('../../../../common/addresses.ts', () => ({
  STORE: { site: 'https://site.example', cdn: 'https://cdn.example', mirrors: ['', 'https://mirror.example'] },
}));

const MINE = 'https://mine.example/index.json';
const listing = (id: string) => () => Response.json({ plugins: [{ id, downloadUrl: 'packages/it.zip' }] });
/**
 * An already aborted signal fires no event, so a test must wait until this source has been asked
 * before it aborts.
 */
const hangs = (signal: AbortSignal) =>
  new Promise<Response>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));

/**
 * Sends spaces, which JSON allows before a value, in chunks of 1,000,000 bytes. The 17th chunk
 * passes the limit of 16,777,216 bytes.
 */
const endless = () => new ReadableStream({ pull: (body) => body.enqueue(new Uint8Array(1e6).fill(32)) });

/** The answers by host. All other hosts can't be reached. */
let hosts: Record<string, (signal: AbortSignal) => Response | Promise<Response>>;
const asked: string[] = [];
vi.stubGlobal('fetch', async (url: string, { signal }: { signal: AbortSignal }) => {
  const host = new URL(url).host.split('.')[0]!;
  asked.push(host);
  if (!hosts[host]) throw new TypeError('Failed to fetch');
  return hosts[host](signal);
});

beforeEach(() => {
  asked.length = 0;
  hosts = { site: listing('site') };
  saveIndexUrl('');
});

const ids = () => marketIndex().entries.map(({ id }) => id);

test('the first source with an index counts', async () => {
  hosts = {
    site: () => new Response('', { status: 500 }),
    cdn: () => Response.json({ plugins: [] }),
    mirror: listing('x'),
  };
  await fetchMarketIndex();
  expect(asked).toEqual(['site', 'cdn', 'mirror']);
  expect(marketIndex()).toMatchObject({ entries: [{ id: 'x' }], customFailure: '' });
  // A Response built by hand has an empty url, so the relative address is resolved against the one
  // that was requested.
  expect(marketIndex().entries[0]!.downloadUrl).toBe('https://mirror.example/store/packages/it.zip');

  hosts = { cdn: () => Response.json({ plugins: [] }), mirror: () => new Response('', { status: 404 }) };
  // All three sources fail here, each in another way, and the error of the last one tried is what
  // the caller gets.
  await expect(fetchMarketIndex()).rejects.toThrow('HTTP 404');
});

test.each([
  ['连不上这个地址', undefined],
  ['HTTP 403', () => new Response('', { status: 403 })],
  ['这个地址给的不是插件索引', () => new Response('<!doctype html>')],
  ['索引里没有插件', () => Response.json({ plugins: {} })],
  ['索引太大，读不了', () => new Response(endless())],
  ['商店源响应超时（8s）', hangs],
])(
  'an address of the user’s own that fails gives way to the others, and the user can read why: %s',
  async (why, mine) => {
    // Shortens the limit of 8000 ms to 80 ms. The message still says 8s, because it is made from
    // the constant and not from the time that passed.
    const timeout = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
      const limit = new AbortController();
      setTimeout(() => limit.abort(), ms / 100);
      return limit.signal;
    });
    if (mine) hosts.mine = mine;
    saveIndexUrl(` ${MINE} `);
    await fetchMarketIndex();
    expect(asked).toEqual(['mine', 'site']);
    expect(marketIndex()).toMatchObject({ entries: [{ id: 'site' }], customFailure: why });
    timeout.mockRestore();
  },
);

test.each(['mine.example', 'localhost:8080'])('%s without its scheme isn’t looked for on this server', async (host) => {
  saveIndexUrl(`${host}/index.json`);
  await fetchMarketIndex();
  expect(asked).toEqual(['site']);
  expect(marketIndex().customFailure).toBe('地址要以 https:// 开头');
});

test('whoever asks while a source hangs waits no longer than the first', async () => {
  let end!: () => void;
  hosts = { site: () => new Promise((_, reject) => (end = () => reject(new TypeError()))), cdn: listing('cdn') };
  const first = fetchMarketIndex();
  // The function end exists once the site has been asked; calling it earlier would throw.
  await vi.waitFor(() => expect(asked).toEqual(['site']));
  const second = fetchMarketIndex();
  end();
  await Promise.all([first, second]);
  // A second attempt of its own would have put the site into the list twice.
  expect(asked).toEqual(['site', 'cdn']);
  hosts = { site: listing('site') };
  await fetchMarketIndex();
  expect(ids()).toEqual(['site']);
});

test('another address doesn’t wait for an old one that hangs', async () => {
  hosts = { mine: hangs, better: listing('better') };
  saveIndexUrl(MINE);
  const first = fetchMarketIndex();
  await vi.waitFor(() => expect(asked).toEqual(['mine']));
  saveIndexUrl('https://better.example/index.json');
  // Saving the new address aborts the first reading, which starts over within the same promise.
  // The second call joins it, so the better host is asked once.
  await Promise.all([first, fetchMarketIndex()]);
  expect(ids()).toEqual(['better']);
  expect(asked).toEqual(['mine', 'better']);
  expect(customIndexUrl()).toBe('https://better.example/index.json');
});
