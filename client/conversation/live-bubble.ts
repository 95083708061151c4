/**
 * Stands in for the reply while it comes: three stars first, then the words as they are typed.
 * While two turns run there are two of a kind; the id then finds the older one.
 */
import { build } from '../ui/build.ts';

export interface LiveBubble {
  element: HTMLElement;
  words: Text;
  isPreview: boolean;
}

export function createThinkingBubble(): LiveBubble {
  const words = document.createTextNode('');
  const stars = [1, 2, 3].map(() => build('span', 'thinking-dot'));
  return bubble('thinking-bubble', words, [...stars, build('span', 'thinking-label', words)]);
}

export function createReplyPreview(speakerName: string): LiveBubble {
  const words = document.createTextNode('');
  const head = build('div', 'msg-head', build('span', 'ai-speaker-name', speakerName), build('span', '', '正在输入…'));
  const text = build('div', 'whitespace-pre-wrap typing-cursor', words);
  text.id = 'streaming-reply-text';
  return bubble('streaming-reply-preview', words, [head, text]);
}

function bubble(id: string, words: Text, content: HTMLElement[]): LiveBubble {
  const face = new Image();
  face.src = '/icons/icon-192.png';
  face.alt = '';
  face.draggable = false;
  const avatar = build('div', 'dived-chat-avatar', face);
  const element = build('div', 'animate-fade-in-up', avatar, build('div', 'bubble-ai', ...content));
  element.id = id;
  return { element, words, isPreview: id === 'streaming-reply-preview' };
}
