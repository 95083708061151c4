/** The button that says whose memories are shown, and the list to choose another conversation from. */
import { findConversation, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { conversationTitle } from '../../state/conversation-records.ts';
import { view } from '../../state/view.ts';
import { closeListDialog, openListDialog } from '../../ui/list-dialog.ts';
import { draw, html, icon } from '../../ui/template.ts';
import { ensureMemoryConvFilter, rememberMemoryConv } from '../tiers/config.ts';

const button = document.createElement('button');
button.type = 'button';
button.dataset.convFilter = 'memory';

/** Shows on the button whose memories the page has now. */
export function syncConvFilterLabels() {
  const conversation = findConversation(ensureMemoryConvFilter());
  const title = conversation ? conversationTitle(conversation) : '暂无对话';
  button.className = `conv-filter-btn ${conversation ? 'is-filtered' : ''}`;
  button.title = button.ariaLabel = conversation ? `只看：${title}` : '选择一段对话，只看它的内容';
  draw(button, html`${icon('chat')}<span class="conv-filter-label">${title}</span>${icon('chev-d', 'icon icon-16')}`);
}

/** Puts the button into the page's toolbar. `chosen` is called after the user has chosen another conversation. */
export function startConversationFilter(chosen: () => void) {
  document.querySelector('#memoryPage .toolbar')!.prepend(button);

  const choose = (id: string) => {
    closeListDialog();
    rememberMemoryConv(id);
    syncConvFilterLabels();
    chosen();
  };
  button.addEventListener('click', () => {
    const options = state.conversations.map((conversation) => ({
      text: conversationTitle(conversation),
      icon: 'chat',
      isCurrent: conversation.id === state.memoryFilterConvId,
      choose: () => choose(conversation.id),
    }));
    openListDialog('按对话筛选', options, '还没有对话。');
  });
  for (const change of [changes.view, changes.conversations])
    change.add(() => view.page === 'memory' && syncConvFilterLabels());
}
