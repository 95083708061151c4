/*
 * Starts a whole server on an empty temporary directory, stores two conversations through its
 * store route and then searches them over HTTP. The tests share those conversations and leave them
 * as they are, so their order doesn't matter. `search` sends a query that asks for no words by
 * default, and each test overrides what it is about. What comes back is compared as texts, grouped
 * by quote.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { TalksFound } from '../../common/protocol/talks.ts';
import type { QuoteSearch } from '../../common/quotes.ts';
import { startServer } from '../app.ts';
import { readConfig } from '../config.ts';

const dataDir = await mkdtemp(join(tmpdir(), 'ostrel-talks-'));
const server = await startServer(
  readConfig({ OSTREL_DATA_DIR: dataDir, OSTREL_LOG_LEVEL: 'CRITICAL', OSTREL_PORT: '0' }),
);
afterAll(async () => {
  await server.close();
  await rm(dataDir, { recursive: true });
});

const post = async (route: string, json: object) =>
  (
    await fetch(server.url + route, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(json),
    })
  ).json();

/**
 * The encoded picture is full of `tv`, so a search for that word would also find messages 3 and 4
 * if picture data counted as text.
 */
const LETTERS = 'data:image/png;base64,' + 'tv0'.repeat(200);

await post(ROUTES.store, {
  data: {
    ostrel_open_conversations: JSON.stringify([
      {
        id: 'today',
        messages: [
          { id: '1', role: 'user', text: 'Momo 说 "回家\\吧"', timestamp: '' },
          { id: '2', role: 'ai', text: '好', timestamp: '', hidden: true },
          { id: '3', role: 'ai', text: `看 ![image](${LETTERS})`, timestamp: '' },
          { id: '4', role: 'user', text: '', timestamp: '', imageDataUrl: LETTERS },
          { id: 'a/b', role: 'user', text: '陪父亲看 TV', timestamp: '', imageDataUrl: LETTERS },
          { id: '6', role: 'ai', text: '他好吗', timestamp: '' },
        ],
      },
      // An older version gave messages no ids, and called their text otherwise.
      {
        id: 'earlier',
        messages: [
          { role: 'user', content: '先熬小米粥' },
          { role: 'ai', content: '真香' },
        ],
      },
    ]),
  },
});

/**
 * `gone` names a conversation that was never stored: asking for it must neither fail nor add a
 * quote.
 */
async function search(more: Partial<QuoteSearch>): Promise<string[][]> {
  const { quotes }: TalksFound = await post(ROUTES.searchTalks, {
    ...{ conversations: ['today', 'earlier', 'gone'], words: [], wordsIn: [], recalled: [], time: null },
    ...{ inParts: true, beginnings: [], question: null, ...more },
  });
  return quotes.map(({ said }) => said.map(({ text }) => text));
}

// Message 2 is hidden and message 4 has no words, so neither turns up among what was said next: a
// hit on message 1 goes on with 3, `a/b` and 6.
test.each([
  [['momo'], [['Momo 说 "回家\\吧"', '看 （有图片，但这里显示不了）', '陪父亲看 TV', '他好吗']]],
  [['"回家\\吧"'], [[expect.stringContaining('Momo'), expect.anything(), expect.anything(), expect.anything()]]],
  [['爸爸'], [['陪父亲看 TV', '他好吗']]],
  [['tv'], [['陪父亲看 TV', '他好吗']]],
  [['熬粥'], [['先熬小米粥', '真香']]],
  [['陪看'], [['陪父亲看 TV', '他好吗']]],
  [['一', '二', '三', '四', '五', 'tv'], [['陪父亲看 TV', '他好吗']]],
  [['没说过'], []],
])('finds %s however it is stored, with what was said next', async (words, found) => {
  expect(await search({ words })).toEqual(found);
});

// `爸爸` would match `a/b`, but that is the question itself. `momo` matches message 1, whose quote
// must stop before it.
test('nothing counts from the question on', async () => {
  const question = { conversationId: 'today', messageId: 'a/b' };
  expect(await search({ words: ['爸爸', 'momo'], question })).toEqual([
    ['Momo 说 "回家\\吧"', '看 （有图片，但这里显示不了）'],
  ]);
  expect(await search({ beginnings: null, conversations: ['today'], question })).toHaveLength(2);
});
