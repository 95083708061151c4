/**
 * Stands in for the reply while it comes: three stars first, then the words as they are typed.
 * While two turns run there are two of a kind; the id then finds the older one.
 */
import type { Conversation } from '../../state/records.ts';
import { build } from '../../ui/build.ts';
import { personaFace } from '../persona-face.ts';

export interface LiveBubble {
  element: HTMLElement;
  words: Text;
  isPreview: boolean;
}

export function createThinkingBubble(conversation: Conversation): LiveBubble {
  const words = document.createTextNode('');
  const stars = [1, 2, 3].map(() => build('span', 'thinking-dot'));
  return bubble(conversation, 'thinking-bubble', words, [...stars, build('span', 'thinking-label', words)]);
}

export function createReplyPreview(conversation: Conversation, speakerName: string): LiveBubble {
  const words = document.createTextNode('');
  const head = build('div', 'msg-head', build('span', 'ai-speaker-name', speakerName), build('span', '', '正在输入…'));
  const text = build('div', 'whitespace-pre-wrap typing-cursor', words);
  text.id = 'streaming-reply-text';
  return bubble(conversation, 'streaming-reply-preview', words, [head, text]);
}

function bubble(conversation: Conversation, id: string, words: Text, content: HTMLElement[]): LiveBubble {
  const avatar = build('div', 'dived-chat-avatar', personaFace(conversation, { letter: 'ai-av-letter' }));
  avatar.ariaHidden = 'true';
  const element = build('div', 'animate-fade-in-up', avatar, build('div', 'bubble-ai', ...content));
  element.id = id;
  return { element, words, isPreview: id === 'streaming-reply-preview' };
}
