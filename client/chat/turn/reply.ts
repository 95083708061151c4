import { generateId } from '../../base/ids.ts';
import type { ChatMessage } from '../../state/records.ts';
import { splitVoiceReply } from '../roleplay/voice-script.ts';
import { agent } from '../services.ts';
import type { TurnOptions } from './attempts.ts';
import { guarded } from './guarded.ts';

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

/** Does what the reply asks for by tags. */
export function carryOut({ message, words }: Reply, userText: string) {
  guarded(() => agent.beginBatch?.());
  // One action never runs twice: a reply that calls tools acts through them alone.
  if (!message.toolCalls) {
    guarded(() => agent.tags?.drive(words));
    guarded(() => agent.maybeNudgeSilentAgentTurn?.(userText, words));
  }
  guarded(() => agent.extractAndCreateTasks?.(words));
}
