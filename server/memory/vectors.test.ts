/*
 * Drives the vector index over HTTP, in a server process that a test can kill and start again.
 * `post` sends one step of a build and puts the status beside the fields of the reply; `load`
 * reads a page of vectors back. All tests share one database, so each uses fingerprints of its
 * own. Only four buckets are kept, so a later test may push out those of an earlier one, and none
 * may count on what another has left.
 */
import { afterAll, expect, test } from 'vitest';
import type { MemoryIndexWrite } from '../../common/protocol/memory.ts';
import { serverProcess } from '../../test/server-process.ts';

const server = await serverProcess();
afterAll(() => server.end());

async function post(step: string, body: MemoryIndexWrite) {
  const init = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) };
  const reply = await fetch(`${server.url}/api/memory/index/${step}`, init);
  return { status: reply.status, ...(await reply.json()) };
}
const load = async (fingerprint: string, page = {}) =>
  (await fetch(`${server.url}/api/memory/index?${new URLSearchParams({ fingerprint, ...page })}`)).json();

/**
 * The store measures a vector by its decoded bytes: the two default bytes fit `dims` 2, and `[1,
 * 2, 3]` fits 3.
 */
const record = (id: string, bytes = [204, 230]) => ({
  id,
  h: `hash of ${id}`,
  v: Buffer.from(bytes).toString('base64'),
});

test('paid-for vectors are there after a crash, and only the newest build goes on', async () => {
  const fingerprint = 'direct|p|雾 港|https://x/v1|int8q1';
  // The array awaits the calls in turn, so the second gets the higher build number and ends the
  // first build.
  const [old, newer] = [await post('begin', { fingerprint, dims: 2 }), await post('begin', { fingerprint, dims: 2 })];
  const upsert = (buildId: string, id: string) =>
    post('upsert', { fingerprint, dims: 2, buildId, items: [record(id)] });
  expect(await upsert(newer.buildId, 'a')).toMatchObject({ status: 200, ok: true });
  await server.kill();
  await server.start();

  expect(await upsert(old.buildId, 'late')).toMatchObject({ status: 409, ok: false });
  expect(await upsert(newer.buildId, 'b')).toMatchObject({ status: 200 });
  expect(await post('commit', { fingerprint, buildId: newer.buildId })).toMatchObject({ status: 200 });
  expect(await post('commit', { fingerprint, buildId: old.buildId })).toMatchObject({ status: 409 });
  expect(await post('delete', { fingerprint, ids: ['a'] })).toMatchObject({ status: 200 });
  const { h, v } = record('b');
  // `late` is missing because its build was refused, and `a` because it was deleted after it had
  // survived the crash.
  expect(await load(fingerprint)).toEqual({ ok: true, fingerprint, dims: 2, items: { b: { h, v } }, last: 'b' });
});

test('a long index is read page by page', async () => {
  const fingerprint = 'long';
  // No build is begun: the first upsert opens the bucket itself. The ids come unsorted, since
  // pages must follow the order of ids and not that of writing.
  await post('upsert', { fingerprint, dims: 2, items: ['c', 'a', 'b'].map((id) => record(id)) });
  const [first, second] = [
    await load(fingerprint, { limit: '2' }),
    await load(fingerprint, { after: 'b', limit: '2' }),
  ];
  expect([Object.keys(first.items), first.last]).toEqual([['a', 'b'], 'b']);
  expect([Object.keys(second.items), second.last]).toEqual([['c'], 'c']);
  // An empty page still tells `dims`, which is read from any vector of the fingerprint. `last` is
  // null when nothing follows.
  expect(await load(fingerprint, { after: 'c', limit: '2' })).toMatchObject({ dims: 2, items: {}, last: null });
});

test('all vectors of a model have one length', async () => {
  const fingerprint = 'changed';
  const upsert = (dims: number, ...items: ReturnType<typeof record>[]) => post('upsert', { fingerprint, dims, items });
  await upsert(2, record('a'));
  // `b` has the right length but comes in one batch with a wrong vector, so neither may stay.
  expect(await upsert(2, record('b'), record('c', [1, 2, 3]))).toMatchObject({ status: 400 });
  // The length of the open bucket counts, not the `dims` sent along.
  expect(await upsert(3, record('c', [1, 2, 3]))).toMatchObject({ status: 400 });
  expect(Object.keys((await load(fingerprint)).items)).toEqual(['a']);

  // Stored vectors have length 2, so a build with 3 throws them out. With an equal length they
  // would stay.
  await post('begin', { fingerprint, dims: 3 });
  await upsert(3, record('c', [1, 2, 3]));
  expect(await load(fingerprint)).toMatchObject({ dims: 3, items: { c: {} } });
  expect((await load(fingerprint)).items).not.toHaveProperty('a');
  await post('reset', { fingerprint });
  expect(await load(fingerprint)).toMatchObject({ dims: 0, items: {} });
});

test('a switch back to one of the last models finds its vectors, and old ones go', async () => {
  const use = async (fingerprint: string) => {
    await post('begin', { fingerprint, dims: 2 });
    await post('upsert', { fingerprint, dims: 2, items: [record(fingerprint)] });
  };
  // Must run one after another. Opening `1` again gives it a newer number, so the order by age is
  // 2, 3, 4, 1, and `5` pushes out `2`.
  for (const model of ['1', '2', '3', '4', '1', '5']) await use(model);
  const kept = await Promise.all(['1', '2', '3', '4', '5'].map(async (model) => (await load(model)).dims > 0));
  expect(kept).toEqual([true, false, true, true, true]);
});
