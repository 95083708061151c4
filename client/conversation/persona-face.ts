/** The persona's face in a conversation: its own picture, its card's initial, or the product's icon. */
import { conversationBotAvatar, conversationBoundCard } from '../state/cards/binding.ts';
import type { Conversation } from '../state/records.ts';
import { build } from '../ui/build.ts';

const APP_ICON = '/icons/icon-192.png';

/** Empty when the conversation follows the current card. */
export function boundCardInitial(conversation: Conversation | null): string {
  const card = conversationBoundCard(conversation);
  return card ? ([...(card.name ?? '').trim()][0] ?? '欧') : '';
}

export function personaFace(
  conversation: Conversation | null,
  { image = '', letter = '' },
  avatar = conversationBotAvatar(conversation),
): HTMLElement {
  const initial = boundCardInitial(conversation);
  if (!avatar && initial) return build('span', letter, initial);
  return Object.assign(build('img', image), { src: avatar || APP_ICON, alt: '', draggable: false });
}
