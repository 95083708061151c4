/** A message in the history. What it needs to be looked at, it gets when it comes near the screen. */
import { safeAttrId } from '../../base/html.ts';
import { isSafeComposerImageDataUrl } from '../../base/image-data.ts';
import { port } from '../../base/port.ts';
import type { ChatMessage } from '../../state/records.ts';
import { build, icon } from '../../ui/build.ts';
import { showTimeOfDay } from '../../ui/time-of-day.ts';
import { CUT_OFF, isFormatted, messageDisplayText, renderMessageText } from './message-text.ts';
import { createVoiceCard } from './voice-card.ts';

/** What a row says beside the message's own words. */
export interface RowContext {
  speaker: string;
  isFavorite: boolean;
  /** The persona's face: the initial of the conversation's own card, or a picture that all rows share. */
  initial: string;
  hasFace: boolean;
}

/** A row is about to be seen: plug-ins fill its slot, speech tells what went wrong. */
export const messageRowShown = port<[row: HTMLElement, message: ChatMessage]>('[Chat] 消息行的附加内容出错:');

// Copied for every row: with thousands of them, that is what opening a conversation costs.
const prototypes = { user: createPrototype('user'), ai: createPrototype('ai') };

function createPrototype(by: 'user' | 'ai'): HTMLElement {
  const keep = build('button', 'message-action-btn text-dim', icon('star'), '收藏');
  keep.type = 'button';
  const speaker = build('span', by === 'user' ? 'msg-name' : 'ai-speaker-name');
  // Screen readers jump from message to message by these two roles.
  speaker.role = 'heading';
  speaker.ariaLevel = '2';
  const head = build(
    'div',
    'msg-head',
    speaker,
    build('span', 'message-time'),
    keep,
    build('span', 'message-slot-actions'),
  );
  const bubble = build('div', `bubble-${by}`, head, build('div', 'whitespace-pre-wrap'));
  const row = build(
    'div',
    `message-item message-item-${by}`,
    build('div', 'msg-line', build('div', 'msg-col', bubble)),
  );
  row.role = 'article';
  return row;
}

export class MessageRow {
  readonly element: HTMLElement;
  readonly #bubble: HTMLElement;
  readonly #speaker: HTMLElement;
  readonly #keep: HTMLElement;
  readonly #text: HTMLElement;
  #message: ChatMessage;
  #drawnText: string | null = null;
  #context: RowContext = { speaker: '', isFavorite: false, initial: '', hasFace: false };
  #isNear = false;

  constructor(message: ChatMessage, animate: boolean) {
    this.#message = message;
    this.element = prototypes[message.role === 'user' ? 'user' : 'ai'].cloneNode(true) as HTMLElement;
    this.element.id = `msg-${safeAttrId(message.id)}`;
    if (animate) riseOnce(this.element);
    const part = (selector: string) => this.element.querySelector<HTMLElement>(selector)!;
    this.#bubble = part('.bubble-user, .bubble-ai');
    this.#speaker = part('.msg-name, .ai-speaker-name');
    this.#keep = part('.message-action-btn');
    this.#text = part('.whitespace-pre-wrap');
    part('.message-time').textContent = String(message.timestamp ?? '');
    part('.message-slot-actions').dataset.messageId = safeAttrId(message.id);
  }

  get message(): ChatMessage {
    return this.#message;
  }

  /** Touches only what has changed. */
  draw(message: ChatMessage, context: RowContext) {
    const drawn = this.#context;
    this.#context = context;
    this.#message = message;
    if (message.text !== this.#drawnText) this.#drawText();
    if (context.speaker !== drawn.speaker) this.#speaker.textContent = this.element.ariaLabel = context.speaker;
    if (context.isFavorite !== drawn.isFavorite) this.#drawFavorite(context.isFavorite);
    if (message.role !== 'user' && (context.initial !== drawn.initial || context.hasFace !== drawn.hasFace))
      this.#drawFace(context);
  }

  #drawFace({ initial, hasFace }: RowContext) {
    const { classList, dataset } = this.element;
    classList.toggle('is-bound-card', Boolean(initial));
    classList.toggle('has-bot-avatar', hasFace);
    if (initial) dataset.cardInitial = initial;
    else delete dataset.cardInitial;
  }

  /** The last rows always have their true size. */
  standAtEnd() {
    this.element.classList.add('is-at-end');
    this.comeNear();
  }

  comeNear() {
    if (this.#isNear) return;
    this.#isNear = true;
    const { role, timestamp, imageDataUrl, imageName, cutOff } = this.#message;
    if (role === 'user' && isSafeComposerImageDataUrl(imageDataUrl)) {
      this.#text.before(
        Object.assign(build('img', 'message-image'), { src: imageDataUrl, alt: imageName || '用户发送的图片' }),
      );
    }
    if (cutOff) this.#text.after(build('div', 'message-cut-off', CUT_OFF.note, build('span', '', CUT_OFF.hint)));
    if (role !== 'user') this.#bubble.append(createVoiceCard(this.#message));
    showTimeOfDay(this.element.querySelector('.message-time')!, timestamp);
    this.#drawText();
    messageRowShown.call(this.element, this.#message);
  }

  /** Off the screen the bare words are enough: they can be found, selected and measured. */
  #drawText() {
    const { text } = this.#message;
    this.#drawnText = text;
    const words = messageDisplayText(text);
    const markup = this.#isNear && isFormatted(words) ? renderMessageText(text) : '';
    if (markup) this.#text.innerHTML = markup;
    else this.#text.textContent = words;
    this.#text.hidden = !words && this.#message.role === 'user';
  }

  formatAgain() {
    if (this.#isNear) this.#drawText();
  }

  #drawFavorite(isFavorite: boolean) {
    this.#keep.classList.toggle('text-warn', isFavorite);
    this.#keep.classList.toggle('text-dim', !isFavorite);
    this.#keep.querySelector('.icon')!.classList.toggle('is-filled', isFavorite);
    this.#keep.lastChild!.textContent = isFavorite ? '已收藏' : '收藏';
  }
}

/** A class that stayed would play again whenever the history comes back. */
function riseOnce(element: HTMLElement) {
  element.classList.add('animate-fade-in-up');
  element.addEventListener('animationend', () => element.classList.remove('animate-fade-in-up'), { once: true });
}
