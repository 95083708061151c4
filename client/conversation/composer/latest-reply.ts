/** Whoever can't see the reply hears it, once and whole, while the focus stays in the line. */
import { turnEvents } from '../../chat/turn/index.ts';
import { state } from '../../state/app-state.ts';
import { build } from '../../ui/build.ts';
import { renderMessageText } from '../history/message-text.ts';

export function startLatestReply() {
  const spoken = document.getElementById('latestReply')!;
  turnEvents.add((event) => {
    if (event.conversationId !== state.currentConversationId) return;
    // Only a change is read out, and the next reply may say the same.
    if (event.type === 'begin') spoken.textContent = '';
    if (event.type === 'commit') spoken.textContent = plainText(event.message.text);
  });
}

/** The words without their markup, a block a line. */
function plainText(text: string): string {
  const box = build('div', '');
  box.innerHTML = renderMessageText(text);
  return [...box.childNodes].map(({ textContent }) => textContent).join('\n');
}
