/** The player on each message of the persona. */
import type { ClientApiError } from '../../base/errors/client-api-error.ts';
import { gapAction } from '../../base/gap.ts';
import { safeAttrId } from '../../base/html.ts';
import { messageRowShown } from '../../conversation/history/message-list.ts';
import { activeTtsProvider, isTtsConfigured, ttsGap } from '../../providers/speech/output-settings.ts';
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
  voiceChanged.add((id) => drawPlayer(document.getElementById(`voice-player-${safeAttrId(id)}`), id));
}

function drawPlayer(button: Element | null, messageId: string) {
  if (!button) return;
  const status = voiceStatus(messageId);
  const { text: error, cause } = messageVoiceError(messageId);
  for (const each of ['loading', 'playing', 'paused']) button.classList.toggle(`is-${each}`, each === status);
  button.classList.toggle('is-error', error !== '');
  button.ariaBusy = String(status === 'loading');
  button.ariaLabel = error ? '语音生成失败，点击重试' : LABELS[status];
  const line = button.nextElementSibling as HTMLElement;
  draw(line, error && html`${error}${fieldButton(cause)}`);
  line.classList.toggle('hidden', !error);
}

/** A button that leads to the missing or wrong setting, if there is one. */
function fieldButton(cause?: ClientApiError) {
  const speaker = activeTtsProvider();
  const gap = speaker ? ttsGap(speaker) : 'key';
  const field = gap ?? cause?.field;
  if (!field) return nothing;
  // The translation may have failed, which a chat model makes.
  const place = (!gap && cause?.provider) || ({ kind: 'tts', id: speaker?.id ?? '' } as const);
  return html`<div class="mt-2">
    <button type="button" class="btn btn-quiet btn-sm" @click=${() => gapField.call(place, field)}>
      ${gapAction(field, place)}
    </button>
  </div>`;
}
