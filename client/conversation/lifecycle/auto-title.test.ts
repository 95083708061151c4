import { expect, test } from 'vitest';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { refreshAutoConversationTitle, UNTITLED } from './auto-title.ts';

/** The titles that a conversation has after each message. */
function titles(texts: string[], title = UNTITLED) {
  const conversation: Conversation = { id: 'c', title, messages: [] };
  return texts.map((text, index) => {
    const message: ChatMessage = { id: String(index), role: 'user', text, timestamp: '' };
    conversation.messages.push(message);
    refreshAutoConversationTitle(conversation);
    return conversation.title;
  });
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
])('%s', (_, texts, expected) => {
  expect(titles(texts)).toEqual(expected);
});

test('a title that the user chose stays', () => {
  expect(titles(['今天想去海边走走'], '海')).toEqual(['海']);
});
