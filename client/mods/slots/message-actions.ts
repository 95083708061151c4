/** What plug-ins add to the head line of every message. */
import { safeAttrId } from '../../base/html.ts';
import { messageAround, messageRowShown } from '../../conversation/history/message-list.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';
import { defineSlot, renderItemSlot, type SlotSpec } from './slots.ts';

const SLOT = 'chat.message.actions';
const BOX = '.message-slot-actions';

/** Those in rows that have come near the screen. The others get theirs when they do. */
const shownBoxes = new WeakSet<Element>();

export function defineMessageActions() {
  defineSlot(SLOT, {
    spec: { required: ['id', 'render'], types: { render: 'function' } },
    item: true,
    cleanup(modId) {
      for (const node of document.querySelectorAll(`${BOX} > [data-mod="${CSS.escape(modId)}"]`)) node.remove();
    },
    refresh(_modId, spec) {
      for (const box of document.querySelectorAll(BOX)) if (shownBoxes.has(box)) fill(box, spec);
    },
  });
  // The page has opened with these rows, before there were plug-ins.
  for (const box of document.querySelectorAll(`.is-at-end ${BOX}`)) shownBoxes.add(box);
  messageRowShown.add((row) => decorateMessageSlots(row));
}

/** Also for plug-ins that draw messages of their own. */
export function decorateMessageSlots(root: ParentNode | null) {
  for (const box of root?.querySelectorAll(BOX) ?? []) {
    shownBoxes.add(box);
    box.replaceChildren();
    fill(box);
  }
}

function fill(box: Element, only?: SlotSpec) {
  renderItemSlot(SLOT, box, { message: messageOf(box), conversationId: state.currentConversationId }, only);
}

/** Null when the open conversation has no such message. */
function messageOf(box: Element): ChatMessage | null {
  const { messageId } = (box as HTMLElement).dataset;
  const isThis = ({ id }: ChatMessage) => safeAttrId(id) === messageId;
  return messageAround(box) ?? getCurrentConversation()?.messages.find(isThis) ?? null;
}
