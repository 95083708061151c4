import { generateId } from '../../base/ids.ts';
import { isCutOff } from '../../providers/chat/reply.ts';
import type { ReplyInfo } from '../../providers/types.ts';
import type { ChatMessage } from '../../state/records.ts';
import type { RoleplayCallOptions } from '../roleplay/options.ts';
import { stripReplyTags } from '../roleplay/reply-tags.ts';
import { splitVoiceReply } from '../roleplay/voice-script.ts';
import { AGENT_RESULT_HEADING } from './tool-replies.ts';

export interface Reply {
  /** As it will stand in the conversation. */
  message: ChatMessage;
  /** The same text with the tags by which the persona acts. */
  taggedText: string;
}

/** What the model wrote, taken apart. */
export function readReply(
  text: string,
  { includeVoiceJp = false, replyInfo }: Pick<RoleplayCallOptions, 'includeVoiceJp'> & { replyInfo: ReplyInfo },
): Reply {
  const { displayText, voiceJp } = includeVoiceJp ? splitVoiceReply(text) : { displayText: text, voiceJp: '' };
  const cutOff = isCutOff(replyInfo.finishReason);
  const message: ChatMessage = {
    id: generateId(),
    role: 'ai',
    // Under this heading only the system speaks.
    text: stripReplyTags(displayText.replaceAll(AGENT_RESULT_HEADING, ''), cutOff),
    voiceJp,
    timestamp: new Date().toLocaleTimeString(),
  };
  if (cutOff) message.cutOff = true;
  if (replyInfo.toolCalls.length > 0) message.toolCalls = replyInfo.toolCalls;
  // It only acts.
  if (!message.text) message.hidden = true;
  return { message, taggedText: displayText };
}
