/*
 * Starts one real server for all cases and sends it requests that are wrong in different ways.
 * Each has to come back with its status and a refusal in JSON, not as a failure of the server.
 */
import { afterAll, expect, test } from 'vitest';
import { ROUTES } from '../common/protocol/routes.ts';
import { serverProcess } from '../test/server-process.ts';

const server = await serverProcess();
afterAll(() => server.end());

const post = (type: string, body: string) => ({ method: 'POST', headers: { 'content-type': type }, body });

// Twenty nines are all digits, but no safe integer. A limit of 0 is below the minimum of 1 in
// `QueryLimit`.
test.for<[string, string, number, RequestInit?]>([
  ['a number beyond all numbers', `${ROUTES.memoryIndex}?limit=99999999999999999999`, 400],
  ['pages without a length, which nobody would ever reach the end of', `${ROUTES.store}?after=&limit=0`, 400],
  ['a word for a revision', `${ROUTES.store}?parts=latest`, 400],
  ['a record for a level', ROUTES.agentDelete, 400, post('application/json', '{"access":{"toString":1},"path":{}}')],
  ['a form without fields', '/login', 400, post('multipart/form-data; boundary=x', '--x--\r\n')],
  ['a form that is no form', '/login', 400, post('application/json', '{}')],
  ['an endless password', '/login', 413, post('application/x-www-form-urlencoded', `password=${'x'.repeat(20_000)}`)],
])('the caller learns that the request is wrong: %s', async ([, path, status, request]) => {
  const reply = await fetch(server.url + path, request);
  // The message needs at least one character, and `toEqual` accepts no further members with a
  // value.
  expect([reply.status, await reply.json()]).toEqual([
    status,
    { ok: false, code: expect.any(String), message: expect.stringMatching(/./) },
  ]);
});
