/** The persona's face in a conversation: its own picture, its card's initial, or the product's icon. */
import { conversationBotAvatar, conversationBoundCard } from '../state/cards/binding.ts';
import type { Conversation } from '../state/records.ts';
import { html, type TemplateResult } from '../ui/template.ts';

const APP_ICON = '/icons/icon-192.png';

/** The initial of the conversation's own card; empty when it follows the current card. */
export function boundCardInitial(conversation: Conversation | null): string {
  const card = conversationBoundCard(conversation);
  return card ? ([...(card.name ?? '').trim()][0] ?? '欧') : '';
}

/** The persona's face as markup. `image` and `letter` are the classes for a picture and for an initial. */
export function personaFace(
  conversation: Conversation | null,
  { image = '', letter = '' },
  avatar = conversationBotAvatar(conversation),
): TemplateResult {
  const initial = boundCardInitial(conversation);
  return avatar || !initial
    ? html`<img class=${image} src=${avatar || APP_ICON} alt="" draggable="false" />`
    : html`<span class=${letter}>${initial}</span>`;
}
