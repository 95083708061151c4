import { speech } from '../services.ts';

/** The abort handle of every running turn, by conversation and message. While there is one, the send buttons stop instead. */
export const activeReplyAborts = new Map<string, AbortController>();

/** The replies that are about to speak by themselves. Until they have, they can't be played by hand. */
export const pendingAutomaticVoiceMessageIds = new Set<string>();

export function stopAiReply(): void {
  if (activeReplyAborts.size === 0) return;
  for (const turn of activeReplyAborts.values()) turn.abort();
  void speech.current?.stopActiveVoicePlayback();
  console.log('[Chat] 用户停止了 AI 回复');
}

/** A conversation that is gone needs no reply any more. */
export function stopRepliesOf(conversationId: string): void {
  for (const [key, turn] of activeReplyAborts) if (key.startsWith(`${conversationId}:`)) turn.abort();
}
