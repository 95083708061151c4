/** The automatic title of a conversation: the beginning of the first message that is more than a greeting. */
import { cutText } from '../../base/text.ts';
import { loadHistory } from '../../state/conversation-records.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';

export const UNTITLED = '新对话';
const MAX_TITLE = 12;

const TRIVIAL_CONVERSATION_TEXT =
  /^(?:你好|您好|hi|hello|嗨|嗨喽|在吗|在不在|喂|测试|test|ok|好的|行|嗯+|哦+|啊+|哈+|早|早安|午安|晚安|拜拜|再见)[\s!！。.?？~～、,，]*$/i;

/** Whether a text is only a greeting or a filler, which says nothing about the conversation. */
function isTrivialConversationText(text: string): boolean {
  const said = text.trim();
  return said.length < 3 || TRIVIAL_CONVERSATION_TEXT.test(said);
}

export function autoNameConversation(messages: readonly ChatMessage[]): string {
  const own = messages.filter(({ role }) => role === 'user');
  const title = own
    .find(({ text }) => !isTrivialConversationText(text))
    ?.text.trim()
    .replace(/\s+/g, (blanks) => (blanks.includes('\n') ? ' ' : blanks));
  if (!title) return own.some(({ imageDataUrl }) => imageDataUrl) ? '图片对话' : UNTITLED;
  return title.length > MAX_TITLE ? `${cutText(title, MAX_TITLE)}...` : title;
}

/**
 * Renews the title after a new message, if it is still the automatic one. Any other was chosen by the user and stays.
 * Resolves with whether the title has changed.
 */
export async function refreshAutoConversationTitle(conversation: Conversation): Promise<boolean> {
  const newest = conversation.messages.at(-1);
  if (!newest) return false;
  // The title may come from the first message of a long history.
  const history = await loadHistory(conversation);
  const earlier = history.slice(0, history.indexOf(newest));
  const [before, after] = [earlier, [...earlier, newest]].map(autoNameConversation);
  if (before === after || conversation.title?.trim() !== before) return false;
  conversation.title = after;
  saveConversations();
  return true;
}
