/** The rows of the open conversation: its messages, and behind a question what the persona did for it. */
import { isPendingToolReply } from '../../chat/turn/tool-replies.ts';
import { turnTrace } from '../../chat/turn/trace.ts';
import { state } from '../../state/app-state.ts';
import { conversationBotAvatar, conversationBotName } from '../../state/cards/binding.ts';
import { userDisplayName } from '../../state/profile/index.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { elements } from '../../ui/elements.ts';
import { tellsWhatIsNear, whenNearScreen } from '../../ui/near-screen.ts';
import { favoriteMessageIds } from '../notes/favorites.ts';
import { boundCardInitial } from '../persona-face.ts';
import { createProcessView, hasProcess } from '../turns/process-view.ts';
import { MessageRow } from './message-row.ts';

/** Complete at once everywhere, so that a conversation opens exactly at its end. */
const LAST_ROWS = tellsWhatIsNear ? 20 : Infinity;

// By message.
const rows = new Map<string, MessageRow>();
const processes = new Map<string, ReturnType<typeof createProcessView>>();

const rowOf = new WeakMap<Element, MessageRow>();

export const findRow = (messageId: string) => rows.get(messageId);

/** The row around an element of the history. */
export const rowAround = (element: Element) => rowOf.get(element.closest('.message-item') ?? element);

export const watchRows = () => whenNearScreen(elements.conversationHistory!, (row) => rowOf.get(row)?.comeNear());

export function formatRowsAgain() {
  for (const row of rows.values()) row.formatAgain();
}

export function forgetRows() {
  rows.clear();
  processes.clear();
}

export function drawMessages(conversation: Conversation, animate: boolean): HTMLElement[] {
  const visible = conversation.messages.filter(({ id, hidden }) => !hidden && !isPendingToolReply(id));
  const favorites = favoriteMessageIds(conversation.id);
  const speakers = { user: userDisplayName(), persona: conversationBotName(conversation) };
  const initial = boundCardInitial(conversation);
  const hasFace = showFace(conversationBotAvatar(conversation));

  return visible.flatMap((message, index) => {
    const row = rows.get(message.id) ?? createRow(message, animate);
    const isUser = message.role === 'user';
    row.draw(message, {
      speaker: isUser ? speakers.user : speakers.persona,
      isFavorite: favorites.has(message.id),
      initial,
      hasFace,
    });
    if (index >= visible.length - LAST_ROWS) row.standAtEnd();
    const process = isUser ? drawProcess(message) : null;
    return process ? [row.element, process] : row.element;
  });
}

/** All rows of the persona take its picture from here. */
function showFace(avatar: string): boolean {
  const { style } = elements.conversationHistory!;
  const value = avatar && `url("${avatar}")`;
  if (style.getPropertyValue('--rd-ai-avatar') !== value) style.setProperty('--rd-ai-avatar', value);
  return Boolean(avatar);
}

function createRow(message: ChatMessage, animate: boolean): MessageRow {
  const row = new MessageRow(message, animate);
  rows.set(message.id, row);
  rowOf.set(row.element, row);
  return row;
}

/** Null as long as there is nothing to tell. */
function drawProcess(message: ChatMessage): HTMLElement | null {
  const trace = turnTrace(message);
  const withReasoning = state.settings.thinkingMode;
  if (!trace || !hasProcess(trace, withReasoning)) return null;
  const process = processes.get(message.id) ?? createProcessView(message.id);
  processes.set(message.id, process);
  process.draw(trace, withReasoning);
  return process.element;
}

/** For a turn that runs. False when what it tells has no place among the rows yet. */
export function updateProcess(message: ChatMessage): boolean {
  return processes.has(message.id) === (drawProcess(message) !== null);
}
