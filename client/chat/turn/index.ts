/** One user message on its way to the persona's committed reply. */
import { unlessStopped } from '../../base/unless-stopped.ts';
import { findConversation, getCurrentConversation, state } from '../../state/app-state.ts';
import { loadHistory } from '../../state/conversation-records.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { agent } from '../services.ts';
import { runAttempts, turnOptions } from './attempts.ts';
import { configuredSpeech, deliverReply } from './deliver.ts';
import { readReply } from './reply.ts';
import { guarded, Turn } from './turn.ts';

export { isInSight, showsWithVoice, showWaitingReplies } from './deliver.ts';
export { activeReplyAborts, stopAiReply, stopRepliesOf, turnEvents, type TurnEvent } from './turn.ts';

/**
 * Saves and answers a user message that the caller has added to its conversation. Callers needn't wait:
 * `turnEvents` tells how it goes, and at the end why there is no reply.
 */
export async function handleUserInput(
  message: ChatMessage,
  conversation: Conversation | null = getCurrentConversation(),
): Promise<void> {
  if (!conversation) return;
  const turn = new Turn(message, conversation.id);
  if (!turn.begin()) return console.log('[Chat] 忽略同一条用户消息的重复回复任务');
  try {
    saveConversations();
    guarded(() => agent.current?.maybeAutoExpression(message.text));
    guarded(() => agent.current?.resetAgentContinueBudget(turn));

    const voice = configuredSpeech();
    const japanese = voice !== null && state.settings.ttsLang === 'japanese';
    const options = turnOptions(turn, conversation, japanese);
    // Right after the start, the page may lack messages that belong into the prompt.
    await unlessStopped(turn.signal, () => loadHistory(conversation));
    const text = await runAttempts(turn, options);
    // Without its conversation the reply must not act either.
    if (!findConversation(conversation.id)) return turn.settle('dropped');

    const reply = readReply(text, options);
    await deliverReply(turn, reply, turn.signal.aborted ? null : voice);
  } catch (error) {
    endWithoutReply(turn, error);
  } finally {
    turn.end();
  }
}

function endWithoutReply(turn: Turn, failure: unknown) {
  if (turn.isStop(failure)) {
    console.log('[Chat] 回复已被用户停止，安静收尾');
    return turn.settle('stopped');
  }
  if (!(failure as { providerLogged?: boolean }).providerLogged) console.error('API Error:', failure);
  turn.settle('failed', { failure });
}
