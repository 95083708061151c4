import { afterEach, expect, test } from 'vitest';
import { cutHistory, emptyStore } from '../../test/memory-store.ts';
import { message } from '../../test/messages.ts';
import { state } from '../state/app-state.ts';
import { messagesHere } from '../state/conversation-records.ts';
import { loadConversations } from '../state/conversations.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';
import { forgetSentPictures, keepSentPicture, sentPicturesIn } from '../state/sent-pictures.ts';
import { loadNeededHistory } from './needed-history.ts';
import { recentMessages } from './prompt/dialogue.ts';

const TALKS = 'ostrel_open_conversations';

const several = (count: number, name: string, more: (at: number) => Partial<ChatMessage>): ChatMessage[] =>
  Array.from({ length: count }, (_, at) => message(`${name}${at}`, 'ai', more(at)));
const talk = (count: number) => several(count, 'said', (at) => (at % 2 === 0 ? { role: 'user' } : {}));
const steps = (count: number) => several(count, 'step', () => ({ role: 'tool', hidden: true }));
const reminders = several(60, 'r', (at) => ({ id: `id_a_b_${1_800_000_000_000 + at}` }));

afterEach(() => forgetSentPictures(() => true));

test.each<[what: string, messages: ChatMessage[], here: number, isEnough: boolean]>([
  ['a talk', talk(100), 50, true],
  ['a talk from which she may quote more', talk(100), 49, false],
  ['a talk behind a long task', [...talk(100), ...steps(200)], 201, false],
  ['a talk behind many reminders', [...talk(100), ...reminders], 60, false],
  ['a task with many words of hers', [...talk(1), ...several(60, 'a', () => ({})), message('u', 'user')], 61, false],
  ['a picture that is still in sight', [message('seen', 'user'), ...talk(100)], 100, false],
])('a reply has what it needs of %s', async (_, messages, here, isEnough) => {
  emptyStore({ [TALKS]: [{ id: 'c', messages }] });
  if (messages[0]!.id === 'seen') keepSentPicture('seen', { conversationId: 'c', dataUrls: ['data:,'] });
  const open = () => {
    state.conversations = [];
    loadConversations();
    return state.conversations[0]!;
  };
  const read = () => {
    const [conversation = null] = state.conversations;
    const inputs = { text: '', conversation, isBrief: false, earlierPictures: sentPicturesIn('c') };
    return recentMessages(inputs).map(({ id }) => id);
  };
  open();
  const needed = read();
  cutHistory(`${TALKS}/c/messages`, here);
  const conversation = open();
  await loadNeededHistory(conversation);
  expect(read()).toEqual(needed);
  expect(messagesHere(conversation).length === here).toBe(isEnough);
});

test.each([
  ['with summaries', true, 28, 7],
  ['without', false, 40, 8],
])(
  'an evening of 60 rounds %s: she knows what no summary has read, and her dialogue begins anew only now and then',
  (_, isSummarised, longest, beginnings) => {
    const conversation: Conversation = { id: `evening ${longest}`, messages: [] };
    const dialogues = Array.from({ length: 60 }, (__, round) => {
      const answered = message(`u${round}`, 'user');
      const before = conversation.messages.slice();
      conversation.messages.push(answered);
      const read = recentMessages({ text: '', conversation, answered, isBrief: false, earlierPictures: new Map() });
      expect(read).toEqual(before.slice(-read.length));
      const unread = isSummarised ? 2 * (round % 15) : 28;
      expect(read.length).toBeGreaterThanOrEqual(Math.min(before.length, Math.max(12, unread)));
      conversation.messages.push(message(`a${round}`, 'ai'));
      if (isSummarised && round % 15 === 14) conversation.summarisedTo = answered.id;
      return read;
    });
    expect(Math.max(...dialogues.map(({ length }) => length))).toBe(longest);
    expect(new Set(dialogues.map(([first]) => first?.id)).size - 1).toBe(beginnings);
  },
);
