/** The player on each message of the persona. */
import { gapAction } from '../../base/gap.ts';
import { safeAttrId } from '../../base/html.ts';
import { activeTtsProvider, isTtsConfigured, ttsGap } from '../../chat/speech/output-settings.ts';
import { stickChatScrollToBottom } from '../../conversation/history/history-scroll.ts';
import { messageRowShown } from '../../conversation/history/message-list.ts';
import { changes } from '../../state/changes.ts';
import { gapField } from '../../ui/error-alert.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import { forgetVoiceErrors, messageVoiceError, voiceChanged, voiceStatus, type VoiceStatus } from './playback.ts';

const LABELS: Readonly<Record<VoiceStatus, string>> = {
  idle: '播放欧丝翠的语音',
  loading: '欧丝翠的语音生成中',
  playing: '暂停欧丝翠的语音',
  paused: '继续欧丝翠的语音',
};

export function startVoiceCards() {
  messageRowShown.add((row, { id }) => drawPlayer(row.querySelector('.ai-voice-player'), id));
  let canSpeak = isTtsConfigured();
  changes.settings.add(() => {
    const could = canSpeak;
    canSpeak = isTtsConfigured();
    if (canSpeak && !could) forgetVoiceErrors();
  });
  voiceChanged.add((id) => {
    drawPlayer(document.getElementById(`voice-player-${safeAttrId(id)}`), id);
    // What has failed is told below the last message.
    stickChatScrollToBottom();
  });
}

function drawPlayer(button: Element | null, messageId: string) {
  if (!button) return;
  const status = voiceStatus(messageId);
  const error = messageVoiceError(messageId);
  for (const each of ['loading', 'playing', 'paused']) button.classList.toggle(`is-${each}`, each === status);
  button.classList.toggle('is-error', error !== '');
  button.ariaBusy = String(status === 'loading');
  button.ariaLabel = error ? '语音生成失败，点击重试' : LABELS[status];
  const line = button.nextElementSibling as HTMLElement;
  draw(line, error && html`${error}${wayToMissingField()}`);
  line.classList.toggle('hidden', !error);
}

/** A button, if something has to be filled in before she can speak. */
function wayToMissingField() {
  const provider = activeTtsProvider();
  const gap = provider ? ttsGap(provider) : 'key';
  if (!gap) return nothing;
  const place = { kind: 'tts', id: provider?.id ?? '' } as const;
  return html`<div class="mt-2">
    <button type="button" class="btn btn-quiet btn-sm" @click=${() => gapField.call(place)}>
      ${gapAction(gap, place)}
    </button>
  </div>`;
}
