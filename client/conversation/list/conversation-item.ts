/** One conversation in the sidebar. The list listens for its buttons, by their `data-action`. */
import { formatDay } from '../../base/text.ts';
import { conversationBotAvatar } from '../../state/cards/binding.ts';
import type { Conversation } from '../../state/records.ts';
import { build, icon } from '../../ui/build.ts';
import { tellsWhatIsNear } from '../../ui/near-screen.ts';
import { redraw } from '../../ui/redraw.ts';
import { boundCardInitial, personaFace } from '../persona-face.ts';
import { conversationPreviewText } from './preview.ts';

/**
 * Makes the element once and returns it with the functions that fill it. `draw` must run before
 * `comeNear`, which draws the conversation that `draw` has stored.
 */
export function createConversationItem(id: string) {
  const element = build('div', 'conversation-item');
  element.dataset.convId = id;
  Object.assign(element, { role: 'row', ariaLevel: '2', tabIndex: -1 });
  let conversation: Conversation;
  // Where nearness can't be told, each row counts as near from the start and is drawn in full.
  // Elsewhere it shows just its title until `comeNear`, and it never goes back.
  let isNear = !tellsWhatIsNear;
  let drawn: unknown[] = [];

  function drawContent() {
    const { title = '', isPinned, isStarred, updatedAt = '' } = conversation;
    element.ariaLabel = isStarred ? `${title}，已收藏` : title;
    // Off the screen it can be found by its name.
    if (!isNear) return void (element.textContent = title);
    const preview = conversationPreviewText(conversation);
    const face = conversationBotAvatar(conversation) || boundCardInitial(conversation);
    // Everything the cells depend on, compared with the values of the last full drawing. The face
    // is included because it can change with the bound card while the conversation stays the same.
    // At first `drawn` is empty and the title is a string, so the first comparison fails and the
    // cells are built.
    const next = [title, preview, isPinned, isStarred, updatedAt, face];
    if (next.every((value, index) => value === drawn[index])) return;
    drawn = next;
    const cells = [
      build(
        'span',
        'conv-row-avatar',
        personaFace(conversation, { image: 'conv-avatar-img', letter: 'conv-avatar-chip' }),
      ),
      build('div', 'conv-copy', titleLine(title, isPinned, isStarred), build('div', 'conv-preview', preview)),
      build('span', 'conv-time', formatDay(updatedAt, { month: '2-digit', day: '2-digit' })),
      actions(isPinned, isStarred),
    ];
    // The element is a row, and screen readers expect the parts of a row to be cells.
    for (const cell of cells) cell.role = 'gridcell';
    redraw(element, ...cells);
  }

  return {
    element,
    draw(current: Conversation, isActive: boolean) {
      // Kept even while the row is far away, so that `comeNear` later draws the latest state.
      conversation = current;
      element.classList.toggle('sidebar-item-active', isActive);
      element.ariaCurrent = String(isActive);
      drawContent();
    },
    comeNear() {
      if (isNear) return;
      isNear = true;
      drawContent();
    },
  };
}

function titleLine(title: string, isPinned = false, isStarred = false): HTMLElement {
  const line = build('div', 'conv-title', build('span', 'truncate', title));
  if (isPinned) {
    const pin = icon('pin', 'icon conversation-pin-icon');
    pin.setAttribute('role', 'img');
    pin.setAttribute('aria-label', '置顶');
    line.append(pin);
  }
  if (isStarred) line.append(build('span', 'glyph glyph-star', '⭐'));
  return line;
}

function actions(isPinned = false, isStarred = false): HTMLElement {
  const star = actionButton('star', 'star', isStarred ? '取消收藏' : '收藏');
  star.classList.add('conversation-favorite-btn');
  // The icon is the only child that `actionButton` gives the button, so this fills the star
  // itself.
  star.firstElementChild!.classList.toggle('is-filled', isStarred);
  const others = [
    actionButton('pin', 'pin', isPinned ? '取消置顶' : '置顶'),
    actionButton('rename', 'pencil', '重命名'),
    actionButton('delete', 'trash', '删除'),
  ];
  // The index relies on the delete button being the third in the list above.
  others[2]!.classList.add('danger');
  return build('div', 'conversation-inline-actions', star, build('div', 'conversation-secondary-actions', ...others));
}

/**
 * The button has only an icon, so the title also serves as its name for screen readers. It takes
 * no handler: `data-action` tells what was pressed. A tabindex of -1 keeps the many buttons of a
 * long list out of the Tab order.
 */
export function actionButton(action: string, name: string, title: string): HTMLButtonElement {
  const button = build('button', 'btn-icon btn-icon-sm', icon(name, 'icon icon-16'));
  Object.assign(button, { type: 'button', title, ariaLabel: title, tabIndex: -1 });
  button.dataset.action = action;
  return button;
}
