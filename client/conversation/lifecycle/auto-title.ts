/** The automatic title of a conversation: the beginning of the first message that is more than a greeting. */
import { cutText } from '../../base/text.ts';
import { loadHistoryUntil, messagesHere } from '../../state/conversation-records.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';

export const UNTITLED = '新对话';
const ONLY_PICTURES = '图片对话';
const MAX_TITLE = 12;

const TRIVIAL_CONVERSATION_TEXT =
  /^(?:你好|您好|hi|hello|嗨|嗨喽|在吗|在不在|喂|测试|test|ok|好的|行|嗯+|哦+|啊+|哈+|早|早安|午安|晚安|拜拜|再见)[\s!！。.?？~～、,，]*$/i;

/** Whether a text is only a greeting or a filler, which says nothing about the conversation. */
function isTrivialConversationText(text: string): boolean {
  const said = text.trim();
  return said.length < 3 || TRIVIAL_CONVERSATION_TEXT.test(said);
}

const isTelling = ({ role, text }: ChatMessage) => role === 'user' && !isTrivialConversationText(text);

export function autoNameConversation(messages: readonly ChatMessage[]): string {
  const title = messages
    .find(isTelling)
    ?.text.trim()
    .replace(/\s+/g, (blanks) => (blanks.includes('\n') ? ' ' : blanks));
  if (!title)
    return messages.some(({ role, imageDataUrl }) => role === 'user' && imageDataUrl) ? ONLY_PICTURES : UNTITLED;
  return title.length > MAX_TITLE ? `${cutText(title, MAX_TITLE)}...` : title;
}

/**
 * Renews the title after a new message, if it is still the automatic one. Any other was chosen by the user and stays.
 * Resolves with whether the title has changed.
 */
export async function refreshAutoConversationTitle(conversation: Conversation): Promise<boolean> {
  const newest = messagesHere(conversation).at(-1);
  const title = conversation.title?.trim() ?? '';
  // Any other is the user's, or comes from the first telling message and stays.
  if (!newest || ![UNTITLED, ONLY_PICTURES].includes(title)) return false;
  const before = (messages: readonly ChatMessage[]) => messages.slice(0, messages.indexOf(newest));
  const earlier = before(await loadHistoryUntil(conversation, (messages) => before(messages).some(isTelling)));
  const after = autoNameConversation([...earlier, newest]);
  if (after === title || conversation.title?.trim() !== autoNameConversation(earlier)) return false;
  conversation.title = after;
  saveConversations();
  return true;
}
