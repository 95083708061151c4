/** The dialog that asks for the folder of one or several conversations. */
import { findConversation } from '../../state/app-state.ts';
import { closablePanel, type ClosablePanel } from '../../ui/overlay.ts';
import { elements } from '../../ui/elements.ts';
import { draw, html, icon, type TemplateResult } from '../../ui/template.ts';
import { foldersOf, moveConversationsToCategory } from '../lifecycle/folders.ts';
import { promptCreateCategory } from '../lifecycle/questions.ts';

let panel: ClosablePanel | undefined;

function createPanel(): ClosablePanel {
  const created = closablePanel(elements.conversationMoveOverlay!, elements.conversationMoveClose!);
  elements.conversationMoveCancel!.addEventListener('click', created.close);
  return created;
}

/** `onMoved` runs after the move, not when the user cancels. */
export function openConversationMoveDialog(ids: readonly string[], onMoved?: () => void) {
  const conversations = ids.flatMap((id) => findConversation(id) ?? []);
  if (conversations.length === 0) return;

  const { open, close } = (panel ??= createPanel());
  const move = (folderId: string) => {
    close();
    moveConversationsToCategory(ids, folderId);
    onMoved?.();
  };
  const create = async () => {
    const folder = await promptCreateCategory('新建文件夹名称：');
    if (folder) move(folder.id);
  };
  // Several conversations may lie in different folders, so none is marked.
  const [single, ...others] = conversations;
  const folders = foldersOf(others.length > 0 ? [] : [single!]);
  // Other subsystems ask questions of their own in this dialog.
  document.getElementById('conversationMoveTitle')!.textContent = '分类';
  draw(elements.conversationMoveList!, [
    option('is-create', 'folder-plus', '新建文件夹…', create),
    ...folders.map(({ id, name, conversations: here }) =>
      option(here.length > 0 ? 'is-current' : '', 'folder', name || '未命名', () => move(id)),
    ),
  ]);
  open();
}

const option = (className: string, name: string, text: string, choose: () => unknown): TemplateResult =>
  html`<button type="button" class="conversation-move-option ${className}" @click=${choose}>
    ${icon(name)}<span class="truncate">${text}</span>
  </button>`;
