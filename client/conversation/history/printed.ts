/**
 * The open conversation on paper. The browser would print the page as it is: one screen, and of most messages only what
 * searching needs. So a plain copy of the whole conversation takes the page's place while it prints.
 */
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js';
import { isAgentResult } from '../../../common/agent-results.ts';
import { isSafeComposerImageDataUrl } from '../../base/image-data.ts';
import { isMessageShown } from '../../chat/turn/deliver.ts';
import { getCurrentConversation } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { eachMessage, loadHistoryNow } from '../../state/conversation-records.ts';
import { userDisplayName } from '../../state/profile.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { view } from '../../state/view.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import { renderMessageText } from './message-text.ts';

const sheet = document.createElement('main');
sheet.className = 'printed';

export function startPrinting() {
  addEventListener('beforeprint', () => {
    const conversation = getCurrentConversation();
    if (conversation && view.mainPart === 'conversation' && !view.cover) layOut(conversation);
  });
  addEventListener('afterprint', () => {
    sheet.remove();
    draw(sheet, nothing);
  });
}

function layOut(conversation: Conversation) {
  // The browser doesn't wait for what comes later.
  loadHistoryNow(conversation);
  const names = { user: userDisplayName(), persona: conversationBotName(conversation) };
  const messages = [...eachMessage(conversation)].filter(isMessageShown);
  draw(sheet, html`<h1>${conversation.title}</h1>${messages.map((message) => printedMessage(message, names))}`);
  document.body.append(sheet);
}

function printedMessage(message: ChatMessage, { user, persona }: { user: string; persona: string }) {
  const { role, text, timestamp, imageDataUrl } = message;
  const picture = role === 'user' && isSafeComposerImageDataUrl(imageDataUrl) ? imageDataUrl : '';
  // Notices of the system begin with a heading of their own.
  const speaker = role === 'user' ? user : isAgentResult(message) ? '' : persona;
  return html`<section>
    <h2>${speaker} <time>${timestamp}</time></h2>
    ${picture ? html`<img src=${picture} alt="" />` : nothing}
    <div class="whitespace-pre-wrap">${unsafeHTML(renderMessageText(text))}</div>
  </section>`;
}
