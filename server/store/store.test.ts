/*
 * Drives one running server over HTTP on a temporary data directory and checks what the store
 * keeps, refuses and tells to listening pages. Most tests go through `write` and `read`, so a
 * request passes the route, the revision logic and the database as it would from a page. They
 * share that server and run in order: the first compares the complete data and needs an empty
 * store, and later ones must reckon with keys that earlier ones left. Two tests work on in-memory
 * databases instead, where they need a failing transaction or control over revision numbers.
 */
import { mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, expect, test, vi } from 'vitest';
import { fingerprint } from '../../common/fingerprint.ts';
import type { StoreMessage, StoreWrite } from '../../common/protocol/store.ts';
import { startServer } from '../app.ts';
import { readConfig } from '../config.ts';
import { migrate, transaction } from '../database.ts';
import { Values } from './values.ts';

const dataDir = await mkdtemp(join(tmpdir(), 'ostrel-store-'));
/**
 * Port 0 makes the system pick a free one, so the real port has to be taken from `server.url`, not
 * from `config`.
 */
const config = readConfig({ OSTREL_DATA_DIR: dataDir, OSTREL_LOG_LEVEL: 'CRITICAL', OSTREL_PORT: '0' });
const server = await startServer(config);
// The server holds the database files open, so it is closed before their directory goes.
afterAll(async () => {
  await server.close();
  await rm(dataDir, { recursive: true });
});

async function write(body: StoreWrite, client = '') {
  // Spreading the empty string adds no header, so a write without a client is anonymous.
  const headers = { 'content-type': 'application/json', ...(client && { 'x-store-client': client }) };
  const reply = await fetch(`${server.url}/api/store`, { method: 'POST', headers, body: JSON.stringify(body) });
  return { status: reply.status, ...(await reply.json()) };
}
const read = async (query = '') => (await fetch(`${server.url}/api/store${query}`)).json();

test('keeps texts as they are, empty lists too, and forgets what is deleted', async () => {
  await write({ data: { list: '[]', empty: '', talk: '你好 \u0000 😀 \\ "', gone: 'x' } });
  // A deletion leaves a row with null behind. The exact comparison below shows that whole values
  // don't list it.
  await write({ data: { gone: null } });
  expect((await read()).data).toEqual({ list: '[]', empty: '', talk: '你好 \u0000 😀 \\ "' });
  expect((await read('?key=list')).data).toEqual({ list: '[]' });
});

test('a key may have any name, or is refused', async () => {
  // These names are also found on every plain object. `toString` has no base here, so a lookup
  // without an own-property check would find the inherited function and take it for a list of
  // fingerprints.
  const data = { toString: '1', constructor: '2', prototype: '3', hasOwnProperty: '4' };
  await write({ data, bases: { constructor: [fingerprint(null)] } });
  expect((await read()).data).toMatchObject(data);
  // `JSON.parse` makes `__proto__` an own property. Written in an object literal, it would not
  // become one, and the request would be sent with empty data.
  expect(await write({ data: JSON.parse('{"__proto__":"1"}') })).toMatchObject({ status: 400, ok: false });
  await write({ data: Object.fromEntries(Object.keys(data).map((key) => [key, null])) });
});

test('no other user of the computer reads the data', async () => {
  const files = (await readdir(dataDir)).filter((name) => name.startsWith('ostrel.sqlite'));
  // The mask leaves only the permission bits; `mode` also holds the file type.
  const modes = await Promise.all(files.map(async (name) => [name, (await stat(join(dataDir, name))).mode & 0o777]));
  // The exact match also rules out a third file, such as the `-shm` one that SQLite usually puts
  // beside a write-ahead log.
  expect(Object.fromEntries(modes)).toEqual({ 'ostrel.sqlite': 0o600, 'ostrel.sqlite-wal': 0o600 });
});

test('work that fails half-way leaves nothing behind', () => {
  const database = new DatabaseSync(':memory:');
  database.exec('CREATE TABLE talk (text)');
  // The insert succeeds before the error, so only a rollback can leave the table empty.
  const work = () => {
    database.exec("INSERT INTO talk VALUES ('half')");
    throw new Error('no room');
  };
  expect(() => transaction(database, work)).toThrow('no room');
  expect(database.prepare('SELECT * FROM talk').all()).toEqual([]);
});

test('nothing old takes the place of something newer', async () => {
  await write({ data: { changed: '3', deleted: null }, save: 'page-3' });
  // `page-2` is earlier than `page-3` of the same page, so both standing values win, the deletion
  // too, since its row remembers the save. `untouched` has no row yet and is written even though
  // the rest of the patch is late.
  expect(await write({ data: { changed: '2', deleted: '2', untouched: '2' }, save: 'page-2' })).toMatchObject({
    ok: true,
    late: { changed: '3', deleted: null },
  });
  // Without a save name, only the bases decide. The change may replace nothing at all or its own
  // text, so sending it twice is harmless, but `theirs` matches neither fingerprint.
  const keptBack = {
    parts: true as const,
    data: { offline: 'mine' },
    bases: { offline: [fingerprint(null), fingerprint('mine')] },
  };
  expect(await write(keptBack)).not.toHaveProperty('late');
  expect(await write(keptBack)).not.toHaveProperty('late');
  await write({ data: { offline: 'theirs' } });
  expect(await write(keptBack)).toMatchObject({ late: { offline: 'theirs' } });
  const { data } = await read();
  expect(data).toMatchObject({ changed: '3', untouched: '2' });
  expect(data).not.toHaveProperty('deleted');
});

test('a request that comes twice, or after another page has taken over its changes, replaces nothing newer', async () => {
  // The last of the three writes has no save name, so the row itself no longer tells that `slow-1`
  // is older. The server knows it from the remembered arrival: `slow-1` came at some revision, and
  // the row has a higher one by now.
  const slow = { data: { slow: '1' }, save: 'slow-1' };
  for (const earlier of [slow, { data: { slow: '2' }, save: 'next-1', after: ['slow-2'] }, { data: { slow: '3' } }])
    expect(await write(earlier)).not.toHaveProperty('late');
  expect(await write(slow)).toMatchObject({ late: { slow: '3' } });

  // `gone-1` has not arrived before. `after` notes `gone-2` as arrived with this write, so the
  // earlier `gone-1` is late for everything written from this revision on.
  await write({ data: { left: '2' }, save: 'next-2', after: ['gone-2'] });
  await write({ data: { left: '3' }, save: 'next-3' });
  expect(await write({ data: { left: '1' }, save: 'gone-1' })).toMatchObject({ late: { left: '3' } });
});

test('a whole list that a browser has kept back deletes nothing that came since, and brings back nothing deleted', async () => {
  const FOLDERS = 'ostrel_open_categories';
  const [kept, gone, added] = ['kept', 'gone', 'added'].map((id) => ({ id, name: id }));
  const folders = async () => JSON.parse((await read(`?key=${FOLDERS}`)).data[FOLDERS]);
  await write({ data: { [FOLDERS]: JSON.stringify([kept, gone]) } });
  await write({ data: { [FOLDERS]: JSON.stringify([kept, added]) } });
  // Compared with what stands, this text lacks `added` and has `gone` in addition. The lack is not
  // taken as a deletion, and `gone` is left out because its row says that it was deleted.
  await write({ parts: true, data: { [FOLDERS]: JSON.stringify([kept, gone]) } });
  expect(await folders()).toEqual([kept, added]);
  // Two browsers knew the list before its records had ids.
  const withoutIds = { parts: true as const, data: { [FOLDERS]: '[{"name":"new"}]' } };
  // The base doesn't match, so the row of the list itself stays as it is. The records are parts
  // with names of their own, which the base doesn't cover, so `new` is added. Both rounds must
  // give it the same id, or it would stand there twice.
  for (const _browser of [1, 2])
    await write({ ...withoutIds, bases: { [FOLDERS]: [fingerprint('[{"name":"old"}]')] } });
  expect(await folders()).toEqual([kept, added, { id: expect.any(String), name: 'new' }]);
});

test('each write has a number of its own, also one that comes too late and leaves nothing', async () => {
  const late = { parts: true as const, data: { never: 'mine' }, bases: { never: [fingerprint('theirs')] } };
  // Nothing stands under `never`, which is not what the base expects, so the write is late and has
  // no row to mark. It still uses up a number, by moving the newest row to it; otherwise the next
  // write would get the same one.
  const { rev, late: standing } = await write(late);
  expect([standing, (await write({ data: { next: '1' } })).rev]).toEqual([{ never: null }, rev + 1]);
  expect((await read(`?parts=${rev}`)).parts).toEqual({ '': { next: '1' } });
});

test('what was deleted a hundred thousand writes ago is forgotten', () => {
  const database = migrate(new DatabaseSync(':memory:'));
  const values = new Values(database);
  values.write({ data: { kept: '1', gone: '1' } });
  const { rev } = values.write({ data: { gone: null } });
  // The write after each update gets `last + 1`, and tombstones up to 100,000 below that are
  // dropped. After `rev + 99_998` the limit is `rev - 1`, so the deletion at `rev` stays; one
  // write later the limit is `rev`, and it goes.
  for (const [last, left] of [
    [rev + 99_998, ['gone', 'kept']],
    [rev + 99_999, ['kept']],
  ] as const) {
    // Raising the revision by hand spares a hundred thousand real writes, as the next number
    // follows from the highest one stored.
    database.prepare("UPDATE store_parts SET rev = ? WHERE name = 'kept'").run(last);
    values.write({ data: { kept: `${last}` } });
    expect(database.prepare('SELECT name FROM store_parts ORDER BY name').all()).toEqual(
      left.map((name) => ({ name })),
    );
  }
});

test('pages speak of parts and hear what changed since, others of whole values', async () => {
  const TALKS = 'ostrel_open_conversations';
  // Quotes, line breaks, backslashes and null characters have to survive in ids, which become
  // names of parts, as well as in texts.
  const said = Array.from({ length: 9 }, (_, at) => ({ id: `m"${at}\0`, text: '“茶”\n"\\\0' }));
  const talks = [
    { id: 'a', title: '雾港', messages: said },
    { id: 'b', title: '灯塔', messages: [], modelPair: { providerId: 'p', model: 'own' } },
  ];
  await write({ data: { [TALKS]: JSON.stringify(talks) } });

  const start = await read('?parts=0');
  expect(start).toMatchObject({
    whole: true,
    cut: [`${TALKS}/a/messages`],
    parts: { [`${TALKS}/a`]: { title: '"雾港"' }, [`${TALKS}/b/modelPair`]: { model: '"own"' } },
  });
  // No conversation is open, so the start brings only the last two of the nine messages, the
  // newest first. That is why the history is named in `cut`.
  expect(Object.keys(start.parts[`${TALKS}/a/messages`])).toEqual(['m"8\0', 'm"7\0']);
  const whole = await read(`?history=${TALKS}/a/messages`);
  expect(Object.keys(whole.parts[`${TALKS}/a/messages`])).toHaveLength(9);
  const both = await read(`?history=${TALKS}/a/messages&history=${TALKS}/a`);
  expect(both.parts).toEqual({ ...whole.parts, [`${TALKS}/a`]: start.parts[`${TALKS}/a`] });
  // The limit is checked between histories, so even a limit of 1 brings a whole one. `next` is
  // then the name of the last one sent.
  const first = await read('?after=&limit=1');
  expect(first).toMatchObject({ next: `${TALKS}/a/messages`, parts: whole.parts });
  expect(await read(`?after=${first.next}`)).not.toHaveProperty('next');

  await write({ parts: true, data: { [`${TALKS}/a`]: null, [`${TALKS}/b/messages/new`]: '1 {"id":"new"}' } });
  // The conversation was deleted just before, so a message added to it is refused and answered
  // with null instead of bringing part of it back.
  const late = { [`${TALKS}/a/messages/m9`]: '99 {"id":"m9"}' };
  expect(await write({ parts: true, data: late })).toMatchObject({
    ok: true,
    late: { [`${TALKS}/a/messages/m9`]: null },
  });
  const { parts } = await read(`?parts=${start.rev}`);
  expect(parts).toMatchObject({ [TALKS]: { a: null }, [`${TALKS}/b/messages`]: { new: '1 {"id":"new"}' } });
  // Only a message below `b` is new. The record's own fields did not change and are not sent
  // again.
  expect(parts).not.toHaveProperty([`${TALKS}/b`]);
  expect(JSON.parse((await read()).data[TALKS])).toEqual([{ ...talks[1], messages: [{ id: 'new' }] }]);
});

test('refuses a value that is too large by its name and keeps nothing of the patch', { timeout: 180_000 }, async () => {
  const largest = 'x'.repeat(64 * 1024 * 1024);
  expect(await write({ data: { large: largest } })).toMatchObject({ status: 200 });
  // `small` comes first and would be fine by itself; one character too many in `large` must undo
  // it too.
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
    // A chunk may end within an event or hold several, so the rest stays in `text` for the next
    // call, and the stream is read only when no complete event is left.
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
  // A bare socket leaves its data unread.
  const deaf = connect(Number(new URL(server.url).port), '127.0.0.1');
  deaf.write('GET /api/store/stream?client=deaf HTTP/1.1\r\nHost: localhost\r\n\r\n');
  // Waiting for `readable` shows that the stream has begun without taking anything out of the
  // socket.
  await new Promise((answered) => deaf.once('readable', answered));

  const { rev } = await write({ data: { a: 'mine' } }, 'writer');
  expect(await other()).toEqual({ type: 'store-change', data: { a: 'mine' }, from: 'writer', rev });
  // A beacon can't set headers, so the client is named in the body here.
  await write({ data: { a: 'by beacon' }, client: 'other' });
  // Messages come in order, so getting this one first also proves that the writer was not told of
  // its own change.
  expect(await writer()).toMatchObject({ data: { a: 'by beacon' } });

  const closed = new Promise((end) => deaf.once('close', end));
  // Six different texts of 8 MiB each are more than the server will hold for a connection that
  // takes nothing.
  for (let i = 0; i < 6; i++) await write({ data: { a: `${i}${'x'.repeat(8 * 1024 * 1024)}` } }, 'other');
  // A paused socket doesn't report its end while data waits in it, so it is drained now. The error
  // handler keeps a reset connection from failing the run.
  deaf.on('error', () => {}).resume();
  await closed;
});

test('a second server on the same data or port is turned away, and leads to the first where that has the same data', async () => {
  const port = Number(new URL(server.url).port);
  await expect(startServer({ ...config, port })).rejects.toThrow(/^她已经启动了.*http:/);
  const ofOthers = { ...config, port, dataDir: join(dataDir, 'other') };
  await expect(startServer(ofOthers)).rejects.toThrow(/^端口[^]*另一个用户启动的。$/);
  await expect(startServer({ ...config, port: 0 })).rejects.toThrow('数据正被另一个服务使用');
});

test('a port that the server of another account has is named as such, though that server refuses to talk', async () => {
  // This computer itself counts as another device where the request says that it was passed on.
  const { fetch } = globalThis;
  // The stub calls the `fetch` taken out beforehand; through the global name it would call itself.
  vi.stubGlobal('fetch', (url: string, init: RequestInit) => fetch(url, { ...init, headers: { via: '1.1 proxy' } }));
  const ofOthers = { ...config, port: Number(new URL(server.url).port), dataDir: join(dataDir, 'other') };
  await expect(startServer(ofOthers)).rejects.toThrow(/^端口[^]*另一个用户启动的。$/);
  vi.unstubAllGlobals();
});

test('answers JSON with an explicit ok to whatever is asked wrongly', async () => {
  const ask = async (path: string, init?: RequestInit) => {
    const reply = await fetch(server.url + path, init);
    return [reply.status, (await reply.json()).ok];
  };
  const json = { 'content-type': 'application/json' };
  expect(await ask('/api/nothing')).toEqual([404, false]);
  // Without a header, `fetch` declares a string as plain text, hence 415 although the body is
  // valid JSON.
  expect(await ask('/api/store', { method: 'POST', body: '{"data":{}}' })).toEqual([415, false]);
  expect(await ask('/api/store', { method: 'POST', headers: json, body: '{"data":' })).toEqual([400, false]);
  expect(await ask('/api/store', { method: 'POST', headers: json, body: '{"data":{"a":1}}' })).toEqual([400, false]);
});

test('a history is read from its end, piece by piece', async () => {
  const messages = ['7', 'b', 'a', 'c'].map((id) => ({ id, text: `${id}${'。'.repeat(20)}` }));
  await write({ data: { ostrel_open_conversations: JSON.stringify([{ id: 'long', messages }]) } });
  const history = 'ostrel_open_conversations/long/messages';
  // The place is a number and a name, as in `3 c`, and the message standing there is not included.
  const before = (place: string) => read(`?history=${encodeURIComponent(history)}&before=${place}&limit=70`);
  // With its name, each message has about 44 characters. After `a` that is below 70, after `b` it
  // is 88, so reading stops with `7` still left and the history is named in `cut`. Counted in
  // bytes, `a` alone would have reached the limit.
  const { parts, cut } = await before('3 c');
  expect([Object.keys(parts[history]), cut]).toEqual([['a', 'b'], [history]]);
  expect(await before('1 b')).toMatchObject({ parts: { [history]: { 7: expect.stringMatching(/^0 /) } }, cut: [] });
});
