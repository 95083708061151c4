/** Tells screen readers how a turn goes, while the focus stays in the composer. */
import { turnEvents, type TurnEvent } from '../../chat/turn/turn.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { cutOffWords, plainText } from './message-text.ts';

export function startTurnStatus() {
  const status = document.getElementById('turnStatus')!;
  let toldOf = '';
  turnEvents.add((event) => {
    const words = event.conversationId === state.currentConversationId ? statusAfter(event) : null;
    if (words === null) return;
    status.textContent = words;
    toldOf = event.conversationId;
  });
  changes.view.add(() => {
    if (state.currentConversationId !== toldOf) status.textContent = '';
  });
}

/**
 * The text for screen readers; null when there is nothing new. A failure has its own dialog, so the text is only
 * emptied.
 */
function statusAfter(event: TurnEvent): string | null {
  if (event.type === 'begin') return '正在输入…';
  if (event.type === 'notice') return event.text;
  if (event.type === 'commit') {
    const { note, hint } = cutOffWords(event.message);
    return plainText(event.message.text) + (event.message.cutOff ? `\n${note}${hint}` : '');
  }
  if (event.type === 'end' && event.outcome !== 'replied') return event.outcome === 'stopped' ? '已停止回复' : '';
  return null;
}
