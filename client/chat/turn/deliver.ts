import { state } from '../../state/app-state.ts';
import type { SpeechService } from '../services.ts';
import { commitReply } from './commit.ts';
import type { Reply } from './reply.ts';
import { pendingAutomaticVoiceMessageIds } from './running.ts';
import type { Turn } from './turn.ts';
import { playVoice, textToSpeak } from './voice.ts';

/**
 * Brings the reply to the user. It is committed exactly once: at once, or with the first sound of
 * its voice. Speech is an addition and never a gate: whatever becomes of it, the text stands.
 */
export async function deliverReply(turn: Turn, reply: Reply, voice: SpeechService | null): Promise<void> {
  const { message } = reply;
  const { id } = message;
  const commit = once(() => commitReply(turn, message));
  if (!voice) return commit();

  pendingAutomaticVoiceMessageIds.add(id);
  const textFirst = state.settings.replyDisplayMode !== 'simultaneous';
  if (textFirst) commit();

  const text = await textToSpeak(voice, reply, turn.signal).catch((error) => {
    console.error('[TTS] 准备语音时出错，保留文字回复:', error);
  });
  if (!text) {
    pendingAutomaticVoiceMessageIds.delete(id);
    return commit();
  }
  const shown = new Promise<void>((resolve) => {
    const show = () => {
      commit();
      resolve();
    };
    void playVoice(voice, message, text, turn.conversationId, show).finally(() =>
      pendingAutomaticVoiceMessageIds.delete(id),
    );
  });
  if (textFirst) return;

  turn.release();
  turn.tell({ type: 'voice' });
  await shown;
}

function once(action: () => void): () => void {
  let done = false;
  return () => {
    if (done) return;
    done = true;
    action();
  };
}
