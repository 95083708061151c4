import { cutText } from '../../base/text.ts';
import { lastMessage } from '../../state/conversation-records.ts';
import type { Conversation } from '../../state/records.ts';
import { messageDisplayText } from '../history/message-text.ts';

const MAX_PREVIEW = 56;
/** More than enough to find that many characters to show. */
const MAX_READ = 2000;

/** The last thing that was said, in one line. */
export function conversationPreviewText(conversation: Conversation): string {
  const last = lastMessage(conversation);
  const said = messageDisplayText(cutText(last?.text ?? '', MAX_READ));
  const line = said
    .replace(/<[^>]*>/g, ' ')
    .replace(/[`*_>#]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  return cutText(line, MAX_PREVIEW) || (last?.imageDataUrl ? '[图片]' : '还没有消息');
}
