import { expect, test, vi } from 'vitest';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { refreshAutoConversationTitle, UNTITLED } from './auto-title.ts';

/** Earlier messages, which the page hasn't received yet. */
const earlier: ChatMessage[] = [];
vi.mock(import('../../state/conversation-records.ts'), async (original) => ({
  ...(await original()),
  async loadHistory({ messages }) {
    messages.unshift(...earlier.splice(0));
    return messages;
  },
}));

/** The conversation's title after each of these messages. */
async function titles(texts: string[], title = UNTITLED) {
  const conversation: Conversation = { id: 'c', title, messages: [] };
  const seen: unknown[] = [];
  for (const [index, text] of texts.entries()) {
    const message: ChatMessage = { id: String(index), role: 'user', text, timestamp: '' };
    conversation.messages.push(message);
    await refreshAutoConversationTitle(conversation);
    seen.push(conversation.title);
  }
  return seen;
}

test.each([
  [
    'the first real words name it',
    ['你好！！', '嗯嗯嗯', '今天想去海边走走', '带什么好呢'],
    [UNTITLED, UNTITLED, '今天想去海边走走', '今天想去海边走走'],
  ],
  ['a phrase that begins like a greeting is none', ['hi there'], ['hi there']],
  [
    'a long text is cut, never through a character',
    ['这是一段长长的话要用星💫星来结尾'],
    ['这是一段长长的话要用星...'],
  ],
])('%s', async (_, texts, expected) => {
  expect(await titles(texts)).toEqual(expected);
});

test('a title that the user chose stays', async () => {
  expect(await titles(['今天想去海边走走'], '海')).toEqual(['海']);
});

test('a chosen title stays also where the page has only the end of the history', async () => {
  earlier.push({ id: 'first', role: 'user', text: '去雾港看星星', timestamp: '' });
  expect(await titles(['今天想去海边走走'])).toEqual([UNTITLED]);
});
