import { mkdtemp, rm } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { StoreMessage, StoreWrite } from '../../common/protocol.ts';
import { startServer } from '../app.ts';
import { readConfig } from '../config.ts';

const dataDir = await mkdtemp(join(tmpdir(), 'ostrel-store-'));
const config = { ...readConfig({ OSTREL_DATA_DIR: dataDir, OSTREL_LOG_LEVEL: 'CRITICAL' }), port: 0 };
const server = await startServer(config);
afterAll(async () => {
  await server.close();
  await rm(dataDir, { recursive: true });
});

async function write(body: StoreWrite, client = '') {
  const headers = { 'content-type': 'application/json', ...(client && { 'x-store-client': client }) };
  const reply = await fetch(`${server.url}/api/store`, { method: 'POST', headers, body: JSON.stringify(body) });
  return { status: reply.status, ...(await reply.json()) };
}
const read = async (query = '') => (await fetch(`${server.url}/api/store${query}`)).json();

test('keeps texts as they are, empty lists too, and forgets what is deleted', async () => {
  await write({ data: { list: '[]', empty: '', talk: '你好 \u0000 😀 \\ "', gone: 'x' } });
  await write({ data: { gone: null } });
  expect((await read()).data).toEqual({ list: '[]', empty: '', talk: '你好 \u0000 😀 \\ "' });
});

test('applies a write once, and never over a later one of the same page', async () => {
  const first = await write({ data: { a: '1' }, save: 'p-1' });
  await write({ data: { a: 'other page' } });
  expect(await write({ data: { a: '1' }, save: 'p-1' })).toEqual(first);
  await write({ data: { a: '3', b: null }, save: 'p-3' });
  expect(await write({ data: { a: '2', b: '2', c: '2' }, save: 'p-2' })).toMatchObject({ ok: true, late: ['a', 'b'] });
  const { data, accepted, rev } = await read('?saves=p-1,p-2,p-9');
  expect(data).toMatchObject({ a: '3', c: '2' });
  expect(data).not.toHaveProperty('b');
  expect(accepted).toEqual(['p-1', 'p-2']);
  expect(await read(`?rev=${rev}`)).toEqual({ ok: true, rev, unchanged: true });
});

test('refuses a value that is too large by its name and keeps nothing of the patch', { timeout: 60_000 }, async () => {
  const largest = 'x'.repeat(64 * 1024 * 1024);
  expect(await write({ data: { large: largest } })).toMatchObject({ status: 200 });
  const refusal = await write({ data: { small: '1', large: `${largest}x` } });
  expect(refusal).toMatchObject({ status: 413, ok: false, code: 'KEY_TOO_LARGE', key: 'large' });
  expect((await read()).data).not.toHaveProperty('small');
  await write({ data: { large: null } });
});

test('tells every page but the writer, and drops one that does not read', async () => {
  const listen = async (client: string) => {
    const { body } = await fetch(`${server.url}/api/store/stream?client=${client}`);
    const reader = body!.pipeThrough(new TextDecoderStream()).getReader();
    let text = '';
    return async (): Promise<StoreMessage> => {
      for (;;) {
        const event = /data: (.*)\n\n/.exec(text);
        if (event) {
          text = text.slice(event.index + event[0].length);
          return JSON.parse(event[1] as string);
        }
        text += (await reader.read()).value;
      }
    };
  };
  const [writer, other] = [await listen('writer'), await listen('other')];
  const deaf = connect(Number(new URL(server.url).port), '127.0.0.1');
  deaf.write('GET /api/store/stream?client=deaf HTTP/1.1\r\nHost: localhost\r\n\r\n');
  await new Promise((answered) => deaf.once('readable', answered));

  const { rev } = await write({ data: { a: 'mine' } }, 'writer');
  expect(await other()).toEqual({ type: 'store-change', data: { a: 'mine' }, from: 'writer', rev });
  await write({ data: { a: 'by beacon' }, client: 'other' });
  expect(await writer()).toMatchObject({ data: { a: 'by beacon' } });

  const closed = new Promise((end) => deaf.once('close', end));
  for (let i = 0; i < 6; i++) await write({ data: { a: `${i}${'x'.repeat(8 * 1024 * 1024)}` } }, 'other');
  deaf.on('error', () => {}).resume();
  await closed;
});

test('a second server on the same data is turned away with a sentence', async () => {
  await expect(startServer(config)).rejects.toThrow('数据正被另一个服务使用');
});

test('answers JSON with an explicit ok to whatever is asked wrongly', async () => {
  const ask = async (path: string, init?: RequestInit) => {
    const reply = await fetch(server.url + path, init);
    return [reply.status, (await reply.json()).ok];
  };
  const json = { 'content-type': 'application/json' };
  expect(await ask('/api/nothing')).toEqual([404, false]);
  expect(await ask('/api/store', { method: 'POST', body: '{"data":{}}' })).toEqual([415, false]);
  expect(await ask('/api/store', { method: 'POST', headers: json, body: '{"data":' })).toEqual([400, false]);
  expect(await ask('/api/store', { method: 'POST', headers: json, body: '{"data":{"a":1}}' })).toEqual([400, false]);
});
