/** Conversations name themselves after the first thing that the user really said, until the user names them. */
import { cutText } from '../../base/text.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';

export const UNTITLED = '新对话';
const MAX_TITLE = 12;

const TRIVIAL_CONVERSATION_TEXT =
  /^(?:你好|您好|hi|hello|嗨|嗨喽|在吗|在不在|喂|测试|test|ok|好的|行|嗯+|哦+|啊+|哈+|早|早安|午安|晚安|拜拜|再见)[\s!！。.?？~～、,，]*$/i;

/** A greeting or a filler, which says nothing about the conversation. */
export function isTrivialConversationText(text: string): boolean {
  const said = text.trim();
  return said.length < 3 || TRIVIAL_CONVERSATION_TEXT.test(said);
}

export function autoNameConversation(messages: readonly ChatMessage[]): string {
  const own = messages.filter(({ role }) => role === 'user');
  const title = own
    .find(({ text }) => !isTrivialConversationText(text))
    ?.text.trim()
    .replace(/\s*\n\s*/g, ' ');
  if (!title) return own.some(({ imageDataUrl }) => imageDataUrl) ? '图片对话' : UNTITLED;
  return title.length > MAX_TITLE ? `${cutText(title, MAX_TITLE)}...` : title;
}

/** After a new message. A title that isn't the automatic one was chosen by the user and stays. */
export function refreshAutoConversationTitle(conversation: Conversation) {
  const { messages, title = '' } = conversation;
  if (title.trim() === autoNameConversation(messages.slice(0, -1))) conversation.title = autoNameConversation(messages);
}
