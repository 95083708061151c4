/** What plug-ins add to the head line of every message. */
import { isPictureAddress } from '../../../../common/pictures-apart.ts';
import { safeAttrId } from '../../../base/html.ts';
import { messageAround, messageRowShown } from '../../../conversation/history/message-list.ts';
import { getCurrentConversation, state } from '../../../state/app-state.ts';
import { messagesIn } from '../../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../../state/records.ts';
import { boxesIn, removeBox } from './shared-places.ts';
import { defineSlot, renderItemSlot, type SlotSpec } from './slots.ts';

const SLOT = 'chat.message.actions';
const PLACE = '.message-slot-actions';

/** The places in rows that have come near the screen. All others are filled when their rows do. */
const shownPlaces = new WeakSet<Element>();

export function defineMessageActions() {
  defineSlot(SLOT, {
    spec: { required: ['id', 'render'], types: { render: 'function' } },
    item: true,
    cleanup(modId) {
      for (const place of document.querySelectorAll(PLACE))
        for (const box of boxesIn(place)) if (box.dataset.modBox === modId) removeBox(place, box);
    },
    refresh(_modId, spec) {
      for (const place of document.querySelectorAll(PLACE)) if (shownPlaces.has(place)) fill(place, spec);
    },
  });
  // The page has opened with these rows before there were plug-ins.
  for (const place of document.querySelectorAll(`.is-at-end ${PLACE}`)) shownPlaces.add(place);
  messageRowShown.add((row) => decorateMessageSlots(row));
}

/** Fills the places of plug-ins in these rows. Plug-ins that draw messages of their own call it, too. */
export function decorateMessageSlots(root: ParentNode | null) {
  for (const place of root?.querySelectorAll(PLACE) ?? []) {
    shownPlaces.add(place);
    for (const box of boxesIn(place)) removeBox(place, box);
    place.replaceChildren();
    fill(place);
  }
}

function fill(place: Element, only?: SlotSpec) {
  const conversation = getCurrentConversation();
  const message = messageOf(place);
  const item = conversation && message ? withPicture(message, conversation) : message;
  renderItemSlot(SLOT, place, { message: item, conversationId: state.currentConversationId }, only);
}

/** A message whose picture comes when a plug-in reads it: most are still on the server. */
function withPicture(message: ChatMessage, conversation: Conversation): ChatMessage {
  if (!isPictureAddress(message.imageDataUrl)) return message;
  return new Proxy(message, {
    get: (_, name: keyof ChatMessage) =>
      (name === 'imageDataUrl' ? conversation.messages.find(({ id }) => id === message.id) : message)?.[name],
  });
}

/** The message to which a place belongs; null when the open conversation has no such message. */
function messageOf(place: Element): ChatMessage | null {
  const { messageId } = (place as HTMLElement).dataset;
  const isThis = ({ id }: ChatMessage) => safeAttrId(id) === messageId;
  return messageAround(place) ?? messagesIn(state.currentConversationId).find(isThis) ?? null;
}
