/**
 * Tells screen readers how a turn goes, and what is new in the open conversation, while the focus stays in the composer.
 */
import { turnEvents, type TurnEvent } from '../../chat/turn/turn.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { ChatMessage } from '../../state/records.ts';
import { cutOffWords, plainText } from './message-text.ts';

/** Screen readers read each line that is added, and no line twice. */
const lines = document.getElementById('turnStatus')!;
/** The line on how the turn goes. The next line replaces it. */
let progress: HTMLElement | undefined;
let toldOf: string | null = null;

export function startTurnStatus() {
  turnEvents.add((event) => {
    if (event.conversationId !== state.currentConversationId) return;
    const words = statusAfter(event);
    if (words === null) return;
    if (event.type === 'begin') lines.replaceChildren();
    progress = addLine(words);
  });
  changes.view.add(() => {
    if (state.currentConversationId !== toldOf) lines.replaceChildren();
  });
}

/** Reads out what has been added to the open conversation by others than the user. */
export function announce(messages: readonly ChatMessage[]) {
  for (const message of messages) {
    if (message.role === 'user') continue;
    const { note, hint } = cutOffWords(message);
    addLine(plainText(message.text) + (message.cutOff ? `\n${note}${hint}` : ''));
  }
}

function addLine(words: string): HTMLElement {
  progress?.remove();
  progress = undefined;
  toldOf = state.currentConversationId;
  const line = document.createElement('p');
  line.textContent = words;
  lines.append(line);
  return line;
}

/**
 * The text for screen readers; null when there is nothing new. A failure has its own dialog, so the text is only
 * emptied.
 */
function statusAfter(event: TurnEvent): string | null {
  if (event.type === 'begin') return '正在输入…';
  if (event.type === 'notice') return event.text;
  if (event.type === 'end') return event.outcome === 'stopped' ? '已停止回复' : '';
  return null;
}
