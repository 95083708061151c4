/** Below each reply: plays it aloud, and says how long that takes. */
import { safeAttrId } from '../../base/html.ts';
import { estimateVoiceDurationSeconds, formatVoiceDuration } from '../../chat/speakable-text.ts';
import type { ChatMessage } from '../../state/records.ts';
import { build, icon } from '../../ui/build.ts';

const BARS = 15;

/**
 * Clicks aren't handled here: startRowButtons has one listener for the whole history and knows the
 * player by its class, ai-voice-player. Under another class name, a press would no longer reach
 * controls.replay.
 */
export function createVoiceCard({ id, voiceJp, text }: ChatMessage): HTMLElement {
  const player = build(
    'button',
    'ai-voice-player',
    build('span', 'voice-play-box', icon('play', 'icon voice-icon-play'), icon('pause', 'icon voice-icon-pause')),
    build('span', 'voice-duration', formatVoiceDuration(estimateVoiceDurationSeconds(voiceJp || text))),
    build('span', 'voice-waveform', ...Array.from({ length: BARS }, () => build('span', 'voice-wave-bar'))),
  );
  player.type = 'button';
  player.id = `voice-player-${safeAttrId(id)}`;
  player.ariaLabel = '播放欧丝翠的语音';
  // Empty and hidden at first. As a polite status, it lets screen readers finish what they are
  // saying before they read a text put into it.
  const error = build('div', 'ai-voice-error hidden');
  error.role = 'status';
  error.ariaLive = 'polite';
  return build('div', 'ai-voice-card', player, error);
}
