/*
 * Checks which messages and memories become items for the vector index. Conversations are saved
 * and loaded again with shortened histories, so that `newestMessageItems` has to fetch earlier
 * messages through `parts.loadHistory`, while `memoryItems` works on the memory core in the state
 * alone.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { emptyMemoryCore } from '../../../common/memory.ts';
import { CONVERSATIONS_KEY } from '../../../common/record-lists.ts';
import { cutHistory, emptyStore, parts, values } from '../../../test/memory-store.ts';
import { message } from '../../../test/messages.ts';
import { state } from '../../state/app-state.ts';
import { loadConversations, saveConversations } from '../../state/conversations.ts';
import { memoryItems, newestMessageItems } from './corpus.ts';

beforeEach(() => emptyStore());

/** The id of something said in this minute. */
const at = (minute: number) => `id_${Date.UTC(2026, 0, 1, 0, minute).toString(36)}_abcdef`;

// The minutes interleave across conversations, so taking a share from each would give a wrong
// result. The tool's message and the hidden one are the newest of all, yet never count.
test('above the limit the newest messages count, whatever conversation they are in', async () => {
  state.conversations = [
    { id: 'old', messages: [1, 2, 3].map((minute) => message(at(minute), 'user')) },
    { id: 'long', messages: [4, 5, 9].map((minute) => message(at(minute), 'ai')) },
    { id: 'imported', messages: [message('x', 'user', { timestamp: '2026-01-01T00:07:00Z' })] },
    {
      id: 'last',
      messages: [message(at(8), 'user'), message(at(10), 'tool'), message(at(11), 'ai', { hidden: true })],
    },
  ];
  saveConversations();
  // After a start, the page only has the ends of the histories.
  loadConversations();
  cutHistory(`${CONVERSATIONS_KEY}/long/messages`, 1);
  cutHistory(`${CONVERSATIONS_KEY}/old/messages`, 1);

  const noAnswer = vi.spyOn(parts, 'loadHistory').mockResolvedValue();
  // The fetch resolves without adding anything, so earlier messages are still missing and the
  // result must say so.
  expect((await newestMessageItems(4)).isWhole, 'without the server').toBe(false);
  noAnswer.mockRestore();
  const ids = async (count: number) => (await newestMessageItems(count)).items.map(({ id }) => id);
  expect(await ids(4)).toEqual([`msg:long:${at(9)}`, `msg:last:${at(8)}`, 'msg:imported:x', `msg:long:${at(5)}`]);
  // The history of `old` ends at minute 3, older than the fourth newest message at minute 5, so it
  // is never fetched.
  expect(values.get(CONVERSATIONS_KEY)).not.toContain(at(1));
  expect(await ids(0)).toEqual([]);
  // Now everything is read: 3 + 3 + 1 + 1 messages, without the tool's and the hidden one.
  expect(await ids(99)).toHaveLength(8);
});

test('what has the same id is one item, else it would be embedded again each time', async () => {
  const imported = ['早上好', '晚上好'].map((text) => message('x', 'user', { text }));
  state.conversations = [{ id: 'c', messages: imported }];
  saveConversations();
  expect((await newestMessageItems(9)).items.map(({ text }) => text)).toEqual(['用户：晚上好']);

  const entry = {
    date: '2026年8月11日',
    essences: ['灯塔'],
    conversationId: 'c',
    conversationTitle: '',
    timestamp: '',
  };
  // Both diary entries get their id from conversation and day, since `own` is ignored, so the
  // later one replaces the first. The doubled promise becomes one item and the blank one none.
  state.memoryCore = {
    ...emptyMemoryCore(),
    diary: [
      { ...entry, id: 'own', content: '早上' },
      { ...entry, content: '晚\n上' },
    ],
    promise: ['看海', '看海', ' '],
    plan: [{ date: '周六', content: '爬山' }],
  };
  expect(memoryItems().map(({ id, text }) => [id, text])).toEqual([
    [expect.stringMatching(/^promise:/), '看海'],
    [expect.stringMatching(/^plan:/), '周六 · 爬山'],
    ['diary:c|2026年8月11日', '晚 上 灯塔'],
  ]);
});
