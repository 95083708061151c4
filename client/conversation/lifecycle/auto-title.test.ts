/*
 * Checks how a conversation gets its title from the user's messages: greetings and fillers leave
 * it untitled, the first real words name it, and a title that the user chose stays. Most cases
 * build a conversation in memory; the last ones load it from a store whose history is cut, so that
 * the page holds just its end.
 */
import { expect, test } from 'vitest';
import { cutHistory, emptyStore } from '../../../test/memory-store.ts';
import { message } from '../../../test/messages.ts';
import { state } from '../../state/app-state.ts';
import { messagesHere } from '../../state/conversation-records.ts';
import { loadConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { refreshAutoConversationTitle, UNTITLED } from './auto-title.ts';

/** The conversation's title after each of these messages. */
async function titles(texts: string[], title = UNTITLED) {
  const conversation: Conversation = { id: 'c', title, messages: [] };
  const seen: unknown[] = [];
  // The messages pile up in one conversation, and each refresh is awaited before the next message,
  // so the list shows the title step by step.
  for (const [index, text] of texts.entries()) {
    const message: ChatMessage = { id: String(index), role: 'user', text, timestamp: '' };
    conversation.messages.push(message);
    await refreshAutoConversationTitle(conversation);
    seen.push(conversation.title);
  }
  return seen;
}

// In the last case, 💫 takes two UTF-16 units, the 12th and 13th. The title ends after the 11
// characters before it, and not with half of it.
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

// The new message is the same in both cases. In the first, the older words 去雾港看星星 would already
// have given a name, so the title UNTITLED counts as the user's choice and stays. In the second,
// the history has greetings and fillers alone, so the new words name it.
test.each([
  ['a chosen title stays', ['去雾港看星星', '你好', '在吗'], UNTITLED],
  ['the first real words name it', ['你好', '在吗', '嗯嗯'], '今天想去海边走走'],
])('where the page has only the end of the history, %s', async (_, said, title) => {
  const messages = said.map((text, at) => message(String(at), 'user', { text }));
  emptyStore({ ostrel_open_conversations: [{ id: 'c', title: UNTITLED, messages }] });
  cutHistory('ostrel_open_conversations/c/messages');
  state.conversations = [];
  loadConversations();
  const conversation = state.conversations[0]!;
  messagesHere(conversation).push(message('new', 'user', { text: '今天想去海边走走' }));
  await refreshAutoConversationTitle(conversation);
  expect(conversation.title).toBe(title);
});
