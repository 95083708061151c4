/*
 * Stubs `fetch` with canned replies and checks that a save's outcome depends on the body as well
 * as the status: a 200 carrying HTML is still a refusal.
 */
import { expect, test, vi } from 'vitest';
import { createWebBackend } from './web-backend.ts';

// `toMatchObject` compares only the fields listed, so defaults such as `rev: 0` for the empty 204
// go unchecked. That row also needs `text || null`, since `Response` throws when a 204 is given
// even an empty string.
test.each([
  ['the server', 200, '{"ok":true,"rev":7}', { kind: 'accepted', rev: 7 }],
  ['an older server', 204, '', { kind: 'accepted' }],
  ['a proxy that wants a login', 200, '<!doctype html>', { kind: 'refused', code: '' }],
  ['a proxy that takes no long requests', 413, '<html>', { kind: 'refused', code: '' }],
  ['the server, which refuses', 413, '{"ok":false,"code":"KEY_TOO_LARGE"}', { kind: 'refused', code: 'KEY_TOO_LARGE' }],
])('a save is answered by %s', async (_, status, text, outcome) => {
  vi.stubGlobal('fetch', async () => new Response(text || null, { status }));
  const { save } = createWebBackend('page', () => null);
  expect(await save({ id: '1', patch: { ostrel_theme: 'dark' } })).toMatchObject(outcome);
});
