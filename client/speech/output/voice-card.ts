/** The player on each message of the persona. */
import type { ClientApiError } from '../../base/errors/client-api-error.ts';
import { gapAction } from '../../base/gap.ts';
import { safeAttrId } from '../../base/html.ts';
import { messageRowShown } from '../../conversation/history/message-list.ts';
import { activeTtsProvider, isTtsConfigured, isTurnedDown, ttsGap } from '../../providers/speech/output-settings.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { elements } from '../../ui/elements.ts';
import { gapField, playbackField, type PlaybackSetting } from '../../ui/error-alert.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import { forgetVoiceErrors, messageVoiceError, voiceChanged, voiceStatus, type VoiceStatus } from './playback.ts';

const LABELS: Readonly<Record<VoiceStatus, string>> = {
  idle: '播放欧丝翠的语音',
  loading: '欧丝翠的语音生成中',
  playing: '暂停欧丝翠的语音',
  paused: '继续欧丝翠的语音',
};

/**
 * Registers its listeners without keeping what would remove them, so it is for one call at the
 * start of the page.
 */
export function startVoiceCards() {
  messageRowShown.add((row, { id }) => drawPlayer(row.querySelector('.ai-voice-player'), id));
  const canSpeak = () => isTtsConfigured() && !isTurnedDown();
  let [could, language] = [canSpeak(), state.settings.ttsLang];
  changes.settings.add(() => {
    // The old values must be compared before the next line replaces them. Speech that becomes
    // possible counts, as does another language; speech that stops being possible doesn't, but it
    // is remembered, so its return counts later.
    const isMended = (canSpeak() && !could) || state.settings.ttsLang !== language;
    [could, language] = [canSpeak(), state.settings.ttsLang];
    if (isMended) forgetVoiceErrors();
  });
  voiceChanged.add((id) => {
    const player = document.getElementById(`voice-player-${safeAttrId(id)}`);
    // Measured before drawing, because the error line that appears can move the layout. A message
    // without a player on the page gives null, which `drawPlayer` ignores.
    const wasInSight = player !== null && isInSight(player);
    drawPlayer(player, id);
    // The line below the player may be out of sight. Who reads elsewhere stays there.
    if (wasInSight && messageVoiceError(id).text) player.nextElementSibling!.scrollIntoView({ block: 'nearest' });
  });
}

/**
 * A partial overlap is enough. With the history from 100 to 500, a player from 480 to 520 is in
 * sight, and one from 500 to 540 is not.
 */
function isInSight(player: Element): boolean {
  const { top, bottom } = player.getBoundingClientRect();
  const seen = elements.conversationHistory!.getBoundingClientRect();
  return bottom > seen.top && top < seen.bottom;
}

function drawPlayer(button: Element | null, messageId: string) {
  if (!button) return;
  const status = voiceStatus(messageId);
  const { text: error, cause, setting } = messageVoiceError(messageId);
  // Toggling all three also removes the class of the former status; "idle" leaves none.
  for (const each of ['loading', 'playing', 'paused']) button.classList.toggle(`is-${each}`, each === status);
  // Silence at a volume of 0 is what the user has chosen.
  const hasFailed = error !== '' && setting !== 'ttsVolume';
  button.classList.toggle('is-error', hasFailed);
  button.ariaBusy = String(status === 'loading');
  button.ariaLabel = hasFailed ? '语音生成失败，点击重试' : LABELS[status];
  // The markup must keep the error line directly after the button.
  const line = button.nextElementSibling as HTMLElement;
  draw(line, error && html`${error}${setting ? settingButton(setting) : fieldButton(cause)}`);
  line.classList.toggle('hidden', !error);
}

/** A button that leads to the missing or wrong setting, if there is one. */
function fieldButton(cause?: ClientApiError) {
  const speaker = activeTtsProvider();
  const gap = speaker ? ttsGap(speaker) : 'key';
  // A gap in the speech settings goes before the field that the error names. The error's own
  // provider is used only without a gap.
  const field = gap ?? cause?.field;
  if (!field) return nothing;
  // The translation may have failed, which a chat model makes.
  const place = (!gap && cause?.provider) || ({ kind: 'tts', id: speaker?.id ?? '' } as const);
  return leadButton(gapAction(field, place), () => gapField.call(place, field));
}

const settingButton = (setting: PlaybackSetting) =>
  leadButton(setting === 'ttsLang' ? '去换朗读语言' : '去调音量', () => playbackField.call(setting));

const leadButton = (label: string, lead: () => void) =>
  html`<div class="mt-2">
    <button type="button" class="btn btn-quiet btn-sm" @click=${lead}>${label}</button>
  </div>`;
