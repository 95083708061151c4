/*
 * Stores four conversations on a real server process, asks it for the hot counts with room for 7
 * tokens, and compares the number for each id.
 */
import { afterAll, expect, test } from 'vitest';
import { serverProcess } from '../../test/server-process.ts';

const server = await serverProcess();
afterAll(() => server.end());

test('the server counts the messages that have room in the hot tier, as the page would', async () => {
  const said = (id: string, text: string, rest: object = {}) => ({ id, role: 'user', text, ...rest });
  // Counting goes from the newest message back and stops at the first without room. So the 1 for
  // "pasted" is the nine-letter message itself, not the 早 before it. The slash in the first id
  // must survive, though slashes also part the names in the store.
  const conversations = [
    { id: '雾/港', messages: ['一一一', '二二二', '三三三'].map((text, at) => said(`m${at}`, text)) },
    { id: 'task', messages: [said('a', '早'), said('b', '结果', { role: 'tool' }), said('c', '藏', { hidden: true })] },
    { id: 'pasted', messages: [said('a', '早'), said('b', '长'.repeat(9))] },
    { id: 'empty', messages: [] },
  ];
  await fetch(`${server.url}/api/store`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ data: { ostrel_open_conversations: JSON.stringify(conversations) } }),
  });
  const reply = await fetch(`${server.url}/api/talks/hot-counts?tokens=7`);
  expect(await reply.json()).toEqual({ ok: true, counts: { '雾/港': 2, task: 1, pasted: 1, empty: 0 } });
});
