import { afterEach, expect, test, vi } from 'vitest';
import { memoryItemsFetch, memoryItemsProbe, probeMemoryAgain } from './requests.ts';

const answers = (reply: () => Promise<Response>) => vi.stubGlobal('fetch', vi.fn(reply));
afterEach(() => void vi.unstubAllGlobals());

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

test('a server without an answer isn’t asked for each turn, but once it is reached', async () => {
  answers(() => Promise.reject(new TypeError('offline')));
  expect(await memoryItemsProbe()).toBe(false);
  answers(async () => Response.json({ ok: true }));
  expect(await memoryItemsProbe()).toBe(false);
  await probeMemoryAgain();
  expect(await memoryItemsProbe()).toBe(true);
  await probeMemoryAgain();
  await memoryItemsProbe();
  expect(fetch).toHaveBeenCalledOnce();
});
