/*
 * Builds the elements of one message once and hands back a draw function that fills them in. The
 * caller places the element and calls draw again when the message or the speaker's name may have
 * changed.
 */
import type { ChatMessage } from '../state/records.ts';
import { build } from '../ui/build.ts';
import { messageDisplayText } from './message-text.ts';

/** A message in the history. */
export function createMessageRow({ id, role }: ChatMessage, animate: boolean) {
  const by = role === 'user' ? 'user' : 'ai';
  const speaker = build('span', by === 'user' ? 'msg-name' : 'ai-speaker-name');
  const time = build('span', 'message-time');
  const text = build('div', 'whitespace-pre-wrap');
  const bubble = build('div', `bubble-${by}`, build('div', 'msg-head', speaker, time), text);
  const element = build('div', `message-item message-item-${by}`, build('div', 'msg-line', build('div', 'msg-col', bubble)));
  element.id = `msg-${id}`;
  element.classList.toggle('animate-fade-in-up', animate);

  // The raw text drawn last. While it is the same, draw leaves time and text untouched and spares
  // working out the display text.
  let drawn: string | undefined;
  return {
    element,
    draw(message: ChatMessage, speakerName: string) {
      if (speaker.textContent !== speakerName) speaker.textContent = speakerName;
      if (message.text === drawn) return;
      drawn = message.text;
      time.textContent = withoutSeconds(message.timestamp);
      text.textContent = messageDisplayText(drawn);
    },
  };
}

/**
 * "下午3:05:09" becomes "下午3:05"; a time that starts with a date in digits does not match and stays
 * whole.
 */
const withoutSeconds = (time: string) => time.replace(/^(\D*\d+:\d+):\d+/, '$1');
