import { generateId } from '../../base/ids.ts';
import type { ChatMessage } from '../../state/records.ts';
import { splitVoiceReply } from '../roleplay/voice-script.ts';
import { agent } from '../services.ts';
import type { TurnOptions } from './attempts.ts';

export interface Reply {
  /** As it will stand in the conversation. */
  message: ChatMessage;
  /** The persona's words with the tags by which it acts. */
  words: string;
  /** Its voice speaks Japanese. */
  japanese: boolean;
}

/** What the model wrote, taken apart. */
export function readReply(text: string, { includeVoiceJp: japanese = false, tools, replyInfo }: TurnOptions): Reply {
  const { displayText: words, voiceJp } = japanese ? splitVoiceReply(text) : { displayText: text, voiceJp: '' };
  const message: ChatMessage = {
    id: generateId(),
    role: 'ai',
    text: agent.tags?.strip(words) ?? words,
    voiceJp,
    timestamp: new Date().toLocaleTimeString(),
  };
  if (tools && replyInfo.toolCalls.length > 0) {
    message.toolCalls = replyInfo.toolCalls;
    if (!message.text.trim()) message.hidden = true;
  }
  return { message, words, japanese };
}

/** Does what the reply asks for by tags. What fails here must not cost the user the reply. */
export function carryOut({ message, words }: Reply, userText: string) {
  try {
    agent.beginBatch?.();
    // One action never runs twice: a reply that calls tools acts through them alone.
    if (!message.toolCalls) {
      agent.tags?.drive(words);
      agent.maybeNudgeSilentAgentTurn?.(userText, words);
    }
    agent.extractAndCreateTasks?.(words);
  } catch (error) {
    console.error('[Chat] 执行回复中的操作时出错:', error);
  }
}
