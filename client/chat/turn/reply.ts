import { generateId } from '../../base/ids.ts';
import type { ChatMessage } from '../../state/records.ts';
import { isCutOff } from '../reply.ts';
import { splitVoiceReply } from '../roleplay/voice-script.ts';
import { agent } from '../services.ts';
import type { TurnOptions } from './attempts.ts';
import { guarded } from './turn.ts';

export interface Reply {
  /** As it will stand in the conversation. */
  message: ChatMessage;
  /** The same text with the tags by which the persona acts. */
  taggedText: string;
  /** Its voice speaks Japanese. */
  japanese: boolean;
}

/** What the model wrote, taken apart. */
export function readReply(text: string, { includeVoiceJp, tools, replyInfo }: TurnOptions): Reply {
  const { displayText, voiceJp } = includeVoiceJp ? splitVoiceReply(text) : { displayText: text, voiceJp: '' };
  const message: ChatMessage = {
    id: generateId(),
    role: 'ai',
    text: agent.current?.tags.strip(displayText) ?? displayText,
    voiceJp,
    timestamp: new Date().toLocaleTimeString(),
  };
  if (isCutOff(replyInfo.finishReason)) message.cutOff = true;
  if (tools && replyInfo.toolCalls.length > 0) {
    message.toolCalls = replyInfo.toolCalls;
    if (!message.text.trim()) message.hidden = true;
  }
  return { message, taggedText: displayText, japanese: includeVoiceJp };
}

/** Does what the reply asks for by tags. */
export function carryOut({ message, taggedText }: Reply, userText: string) {
  guarded(() => agent.current?.beginBatch());
  // One action never runs twice: a reply that calls tools acts through them alone.
  if (!message.toolCalls) {
    guarded(() => agent.current?.tags.drive(taggedText));
    guarded(() => agent.current?.maybeNudgeSilentAgentTurn(userText, taggedText));
  }
  guarded(() => agent.current?.extractAndCreateTasks(taggedText));
}
