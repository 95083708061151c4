/*
 * Checks how a failed request to the memory server is reported, and how long the probe remembers a
 * failure. Each test swaps the global `fetch` for a stub, which is removed afterwards.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type * as requests from './requests.ts';
import { memoryItemsFetch } from './requests.ts';

const answers = (reply: () => Promise<Response>) => vi.stubGlobal('fetch', vi.fn(reply));
afterEach(() => void vi.unstubAllGlobals());

// Status 200 alone is no success: `ok: false` or a body that can't be read as a record rejects
// too, with `HTTP 200` for want of a message.
test.each([
  [
    'no answer',
    () => Promise.reject(new TypeError('offline')),
    { message: '本机服务没有回应，可能已经停止', status: undefined },
  ],
  ['a refusal', async () => Response.json({ message: '太大' }, { status: 413 }), { message: '太大', status: 413 }],
  ['a refusal that looks like a reply', async () => Response.json({ ok: false }), { message: 'HTTP 200', status: 200 }],
  ['another program’s page', async () => new Response('<html>'), { message: 'HTTP 200', status: 200 }],
])('%s fails with its reason', async (_, reply, error) => {
  answers(reply);
  await expect(memoryItemsFetch('/api/memory/core')).rejects.toMatchObject(error);
});

test.each([
  ['once it is reached', ({ probeMemoryAgain }: typeof requests) => probeMemoryAgain()],
  ['half a minute later', async () => void vi.advanceTimersByTime(30_000)],
])('a server without an answer isn’t asked for each turn, but %s', async (_, wait) => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // The probe's promise lives in a module variable, so each case needs a fresh copy.
  vi.resetModules();
  const page = await import('./requests.ts');
  answers(() => Promise.reject(new TypeError('offline')));
  expect(await page.memoryItemsProbe()).toBe('unknown');
  answers(async () => Response.json({ ok: true }));
  // The kept failure still counts, though the server would answer now.
  expect(await page.memoryItemsProbe()).toBe('unknown');
  await wait(page);
  expect(await page.memoryItemsProbe()).toBe('available');
  await wait(page);
  await page.memoryItemsProbe();
  // `answers` made a new mock, so the offline request isn't counted. The one call follows the
  // first wait; a success outlasts the second.
  expect(fetch).toHaveBeenCalledOnce();
});
