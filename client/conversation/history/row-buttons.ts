import { state } from '../../state/app-state.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { toggleMessageFavorite } from '../notes/favorites.ts';
import { rowAround } from './message-list.ts';

/** One listener for the buttons of all rows. */
export function startRowButtons() {
  elements.conversationHistory!.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    const message = button && rowAround(button)?.message;
    if (!message) return;
    if (button.matches('.message-action-btn')) toggleMessageFavorite(state.currentConversationId!, message);
    if (button.matches('.ai-voice-player')) controls.replay.press(message.id);
  });
}
