/**
 * The row of a message. Off the screen, it contains only the words: these can be found, selected and measured. Above
 * all it has no drawings then, since Chromium looks at each <svg> of the page in every frame, for animations.
 */
import { guard } from 'lit-html/directives/guard.js';
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js';
import { AGENT_RESULT_HEADING, isAgentResult } from '../../../common/agent-results.ts';
import { isPictureAddress, pictureNamed } from '../../../common/pictures-apart.ts';
import { safeAttrId } from '../../base/html.ts';
import { isSafeComposerImageDataUrl } from '../../base/image-data.ts';
import { estimateVoiceDurationSeconds, formatVoiceDuration } from '../../chat/spoken-text.ts';
import { serverReached } from '../../platform/store/index.ts';
import type { ChatMessage } from '../../state/records.ts';
import { html, icon, nothing, type TemplateResult } from '../../ui/template.ts';
import { timeOfDay } from '../../ui/time-of-day.ts';
import { cutOffWords, isFormatted, messageDisplayText, renderMessageText } from './message-text.ts';

const NOTICE_SPEAKER = AGENT_RESULT_HEADING.slice(1, -1);

/** What the rows of a conversation show beside the messages' own words. */
export interface RowLook {
  user: string;
  persona: string;
  /** The initial of the conversation's own card, shown as the persona's face. */
  initial: string;
  hasFace: boolean;
  /** Whether the persona's thoughts are shown. */
  withReasoning: boolean;
  /** How often a typesetter for formulas has arrived. A change makes the formulas be drawn anew. */
  typesetterArrivals: number;
}

/**
 * The row as markup. Off the screen, `isComplete` is false, and the words are enough. `after` follows the row.
 *
 * No white space stands between the tags: with 20,000 rows it would be a third of the page's nodes.
 */
export function messageRow(
  message: ChatMessage,
  look: RowLook,
  isFavorite: boolean,
  isComplete: boolean,
  after: unknown,
): TemplateResult {
  const id = safeAttrId(message.id);
  const isUser = message.role === 'user';
  const by = isUser ? 'user' : 'ai';
  // Notices of the system stand in the persona's place, but without her name.
  const isNotice = !isUser && isAgentResult(message);
  const speaker = isUser ? look.user : isNotice ? NOTICE_SPEAKER : look.persona;
  const face = isUser ? '' : `${look.initial && 'is-bound-card'} ${look.hasFace ? 'has-bot-avatar' : ''}`;
  const text = isNotice ? message.text.slice(AGENT_RESULT_HEADING.length) : message.text;
  const words = messageDisplayText(text);
  // Screen readers jump from message to message by the roles "article" and "heading".
  return html`<div
    id="msg-${id}"
    class="message-item message-item-${by} ${isNotice ? 'is-notice' : face}"
    role="article"
    aria-label=${speaker}
    data-card-initial=${(!isUser && look.initial) || nothing}
    ><div class="msg-line"
      ><div class="msg-col"
        ><div class="bubble-${by}"
          ><div class="msg-head"
            ><span
              class=${isUser ? 'msg-name' : 'ai-speaker-name'}
              role="heading"
              aria-level="2"
              .textContent=${speaker}
            ></span
            ><span class="message-time">${isComplete ? timeOfDay(message.timestamp) : message.timestamp}</span
            ><button type="button" class="message-action-btn ${isFavorite ? 'text-warn' : 'text-dim'}"
              >${isComplete ? icon('star', isFavorite ? 'icon is-filled' : 'icon') : nothing}${isFavorite ? '已收藏' : '收藏'}</button
            ><span class="message-slot-actions" data-message-id=${id}></span
          ></div
          >${isComplete ? picture(message) : nothing}<div class="whitespace-pre-wrap" ?hidden=${isUser && !words}
            >${isComplete ? formatted(text, words, look) : words}</div
          >${isComplete ? [message.cutOff ? cutOffNote(message) : nothing, isUser || isNotice ? nothing : voiceCard(message)] : nothing}</div
        ></div
      ></div
    ></div
  >${after}`;
}
const formatted = (text: string, words: string, { typesetterArrivals }: RowLook) =>
  isFormatted(words) ? guard([text, typesetterArrivals], () => unsafeHTML(renderMessageText(text))) : words;

const picture = ({ role, imageDataUrl, imageName }: ChatMessage) =>
  role === 'user' && (isSafeComposerImageDataUrl(imageDataUrl) || isPictureAddress(imageDataUrl))
    ? html`<img
        class="message-image"
        style=${roomFor(imageDataUrl)}
        src=${imageDataUrl}
        alt=${imageName || '用户发送的图片'}
        @load=${pictureArrived}
        @error=${pictureMissing}
      />`
    : nothing;

/** Keeps room for a picture that is still on the server, so that nothing moves when it comes. */
function roomFor(source: string) {
  const { width, height } = isPictureAddress(source) ? pictureNamed(source).size : {};
  return width && height ? `--width: ${Number(width)}; --height: ${Number(height)}` : nothing;
}

function pictureArrived({ target }: Event) {
  const image = target as HTMLImageElement;
  image.classList.remove('is-missing');
  image.removeAttribute('style');
}

const pictureMissing = ({ target }: Event) => (target as HTMLImageElement).classList.add('is-missing');

serverReached.add((isThere) => {
  const missing = isThere ? document.querySelectorAll<HTMLImageElement>('.message-image.is-missing') : [];
  // The browser loads it anew.
  for (const image of missing) image.src = image.getAttribute('src')!;
});

function cutOffNote(message: ChatMessage): TemplateResult {
  const { note, hint } = cutOffWords(message);
  return html`<div class="message-cut-off">${note}<span>${hint}</span></div>`;
}

const waveform = Array.from({ length: 15 }, () => html`<span class="voice-wave-bar"></span>`);

/**
 * The player of a reply, with its duration; nothing for one without words, such as "……". The speech subsystem marks what
 * plays and what failed.
 */
const voiceCard = ({ id, voiceJp, text }: ChatMessage) => {
  const seconds = estimateVoiceDurationSeconds(voiceJp || text);
  if (seconds === 0) return nothing;
  const player = `voice-player-${safeAttrId(id)}`;
  // The player's name is what a press does, which changes, and the duration.
  return html`<div class="ai-voice-card">
    <button
      type="button"
      class="ai-voice-player"
      id=${player}
      aria-label="播放欧丝翠的语音"
      aria-labelledby="${player} ${player}-duration"
    >
      <span class="voice-play-box"
        >${icon('play', 'icon voice-icon-play')}${icon('pause', 'icon voice-icon-pause')}</span
      >
      <span id="${player}-duration" class="voice-duration">${formatVoiceDuration(seconds)}</span>
      <span class="voice-waveform">${waveform}</span>
    </button>
    <div class="ai-voice-error hidden" role="status" aria-live="polite"></div>
  </div>`;
};
