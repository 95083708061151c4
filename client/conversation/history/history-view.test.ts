/*
 * Runs the history view against a real page and compares the rows it draws with the records in
 * `state`. The conversation is set up once, so each test starts from the messages and rows that
 * the one before left, and their order matters. Changes go into the records first; then either
 * `drawHistory` draws at once, or a change event leads to a later frame that `isDrawn` waits for.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { ChatMessage } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { drawHistory, startHistoryView } from './history-view.ts';
import { findRow, messageAround } from './message-list.ts';

const message = (id: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  role: 'user',
  text: `${id} 说`,
  timestamp: '20:15:00',
  ...more,
});

const rows = () => [...document.querySelectorAll<HTMLElement>('#conversationHistory .message-item')];
const texts = () => rows().map((row) => row.querySelector('.whitespace-pre-wrap')!.textContent);
const isDrawn = () => vi.waitUntil(() => rows().length === shown().length && texts().at(-1) === shown().at(-1));
/**
 * This compares raw text with drawn text, so it suits plain messages. An answer such as `- final`
 * is drawn as a list item without its dash, hence `findMarkup`.
 */
const shown = () => state.conversations[0]!.messages.filter(({ hidden }) => !hidden).map(({ text }) => text);

beforeAll(() => {
  state.settings = freshSettings();
  state.conversations = [{ id: 'c', messages: Array.from({ length: 130 }, (_, at) => message(`m${at}`)) }];
  state.currentConversationId = 'c';
  startHistoryView();
});

test('the end is there at once, and the earlier messages follow', async () => {
  drawHistory();
  expect([rows().length < 100, texts().at(-1)]).toEqual([true, 'm129 说']);
  await isDrawn();
  expect(texts()).toEqual(shown());
});

test('rows follow their messages, and those that stay keep their elements', async () => {
  const before = new Map(rows().map((row) => [row.id, row]));
  const conversation = state.conversations[0]!;
  conversation.messages[50]!.text = '改过了';
  conversation.messages.splice(10, 3);
  // The first splice took out m10 to m12, so index 60 is now m63, and both messages land before
  // it.
  conversation.messages.splice(60, 0, message('from another device'), message('tool', { hidden: true }));
  conversation.messages.push(message('new'));
  changes.conversations.call();
  await isDrawn();
  expect(texts()).toEqual(shown());
  const kept = rows().filter((row) => before.get(row.id) === row);
  // Of 130 rows, three went. The reworded m50 counts as kept, the two new visible rows don't.
  expect(kept.length).toBe(127);
});

test('new messages at the end are complete, whatever became of the last ones', async () => {
  const { messages } = state.conversations[0]!;
  const addAnswer = (id: string) => {
    messages.push(message(id, { role: 'ai', text: `- ${id}` }));
    drawHistory();
  };
  const chunkRows = () => rows().at(-1)!.parentElement!.children.length;
  // Adds answers until the newest stands alone in its parent, so that hiding it next empties that
  // parent.
  do addAnswer(`answer ${messages.length}`);
  while (chunkRows() > 1);
  // The first one took a new place in the page, and is replaced in the same frame.
  messages.at(-1)!.hidden = true;
  addAnswer('final');
  addAnswer('next');
  expect(findMarkup()).toEqual(['final', 'next']);

  messages.splice(-60);
  drawHistory();
  addAnswer('after');
  addAnswer('all');
  expect(findMarkup()).toEqual(['after', 'all']);
});

/** The lists in the last two messages. */
const findMarkup = () =>
  rows()
    .slice(-2)
    .map((row) => row.querySelector('li')?.textContent);

test('whatever a plug-in removes from the history or adds to it, a button belongs to its message, and the next one shows', async () => {
  const [quoting, hidden, last] = rows().slice(-3);
  quoting!.firstElementChild!.insertAdjacentHTML('beforeend', '<div class="message-item"></div>'.repeat(2));
  hidden!.remove();
  // The records still contain the removed row's message, so counting rows would lead to the wrong
  // one.
  expect(messageAround(last!.querySelector('button')!)?.text).toBe(shown().at(-1));
  state.conversations[0]!.messages.push(message('newest'));
  drawHistory();
  // `texts` would throw here, since the added elements match `.message-item` but contain no text
  // element.
  expect(findRow('newest')?.textContent).toContain('newest 说');
});
