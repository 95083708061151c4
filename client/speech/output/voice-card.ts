/** The player on each message of the persona. */
import { safeAttrId } from '../../base/html.ts';
import { messageRowShown } from '../../conversation/history/message-list.ts';
import { messageVoiceError, voiceChanged, voiceStatus, type VoiceStatus } from './playback.ts';

const LABELS: Readonly<Record<VoiceStatus, string>> = {
  idle: '播放欧丝翠的语音',
  loading: '欧丝翠的语音生成中',
  playing: '暂停欧丝翠的语音',
  paused: '继续欧丝翠的语音',
};

export function startVoiceCards() {
  messageRowShown.add((row, { id }) => drawPlayer(row.querySelector('.ai-voice-player'), id));
  voiceChanged.add((id) => drawPlayer(document.getElementById(`voice-player-${safeAttrId(id)}`), id));
}

function drawPlayer(button: Element | null, messageId: string) {
  if (!button) return;
  const status = voiceStatus(messageId);
  const error = messageVoiceError(messageId);
  for (const each of ['loading', 'playing', 'paused']) button.classList.toggle(`is-${each}`, each === status);
  button.classList.toggle('is-error', error !== '');
  button.ariaBusy = String(status === 'loading');
  button.ariaLabel = error ? '语音生成失败，点击重试' : LABELS[status];
  const line = button.nextElementSibling!;
  line.textContent = error;
  line.classList.toggle('hidden', !error);
}
