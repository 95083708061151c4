import { state } from '../../state/app-state.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { toggleMessageFavorite } from '../notes/favorites.ts';
import { messageAround } from './message-list.ts';

/** One listener for all rows: with thousands of them, a listener for each button would cost memory. */
export function startRowButtons() {
  elements.conversationHistory!.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    const message = button && messageAround(button);
    if (!message) return;
    // Those that plug-ins add look the same.
    if (button.matches('.msg-head > .message-action-btn')) toggleMessageFavorite(state.currentConversationId!, message);
    if (button.matches('.ai-voice-player')) controls.replay.press(message.id);
  });
}
