/** What a row of the sidebar shows of its conversation. */
import { monthAndDay } from '../../base/text.ts';
import type { Conversation } from '../../state/records.ts';
import { html, icon, nothing, type TemplateResult } from '../../ui/template.ts';
import { togglePin, toggleStar } from '../lifecycle/conversations.ts';
import { deleteConversation, renameConversation } from '../lifecycle/questions.ts';
import { personaFace } from '../persona-face.ts';
import { conversationPreviewText } from './last-words.ts';

/**
 * Builds the cells of the row, not the row itself, so the caller has to supply the element around
 * them. Missing titles and dates become empty strings.
 */
export function conversationRowContent(conversation: Conversation): TemplateResult {
  const { id, title = '', isPinned, isStarred, updatedAt = '' } = conversation;
  const face = personaFace(conversation, { image: 'conv-avatar-img', letter: 'conv-avatar-chip' });
  // Binds the id of this conversation, so that functions such as `togglePin` receive it when the
  // button is pressed.
  const button = (action: string, name: string, label: string, run: (id: string) => unknown) =>
    actionButton(action, name, label, () => run(id));
  return html`<span class="conv-row-avatar" role="gridcell">${face}</span>
    <div class="conv-copy" role="gridcell">
      <div class="conv-title">
        <span class="truncate">${title}</span>${isPinned ? PINNED : nothing}${isStarred ? STARRED : nothing}
      </div>
      <div class="conv-preview">${conversationPreviewText(conversation)}</div>
    </div>
    <span class="conv-time" role="gridcell">${monthAndDay(updatedAt)}</span>
    <div class="conversation-inline-actions" role="gridcell">
      ${starButton(isStarred, () => toggleStar(id))}
      <div class="conversation-secondary-actions">
        ${button('pin', 'pin', isPinned ? '取消置顶' : '置顶', togglePin)}
        ${button('rename', 'pencil', '重命名', renameConversation)}
        ${button('delete', 'trash', '删除', deleteConversation)}
      </div>
    </div>`;
}

/**
 * This template and the next are the same for all rows, so they are made once. They may stand
 * below the function that uses them because it reads them only when it is called.
 */
const PINNED = html`<svg class="icon conversation-pin-icon" role="img" aria-label="置顶"><use href="#i-pin"></use></svg>`;
export const STARRED = html`<span class="glyph glyph-star">⭐</span>`;

/**
 * A conversation without `isStarred` counts as not starred. The star has its own function because
 * its icon changes with the state: a starred one gets 'icon icon-16 is-filled'.
 */
function starButton(isStarred = false, toggle: () => void): TemplateResult {
  const label = isStarred ? '取消收藏' : '收藏';
  return html`<button
    type="button"
    class="btn-icon btn-icon-sm conversation-favorite-btn"
    data-action="star"
    title=${label}
    aria-label=${label}
    tabindex="-1"
    @click=${toggle}
  >
    ${icon('star', `icon icon-16${isStarred ? ' is-filled' : ''}`)}
  </button>`;
}

/**
 * The icon's name, not the action, decides about the danger style: 'trash' gives 'btn-icon
 * btn-icon-sm danger'. The label is both tooltip and accessible name, as the icon has no text.
 */
export const actionButton = (action: string, name: string, label: string, run: () => unknown): TemplateResult =>
  html`<button
    type="button"
    class="btn-icon btn-icon-sm${name === 'trash' ? ' danger' : ''}"
    data-action=${action}
    title=${label}
    aria-label=${label}
    tabindex="-1"
    @click=${run}
  >
    ${icon(name, 'icon icon-16')}
  </button>`;
