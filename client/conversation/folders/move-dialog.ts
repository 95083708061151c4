/** Asks into which folder conversations go. */
import { findConversation } from '../../state/app-state.ts';
import { build, icon } from '../../ui/build.ts';
import { closablePanel, type ClosablePanel } from '../../ui/closable-panel.ts';
import { elements } from '../../ui/elements.ts';
import { foldersOf, moveConversationsToCategory } from '../lifecycle/folders.ts';
import { promptCreateCategory } from '../lifecycle/questions.ts';

let panel: ClosablePanel | undefined;

function createPanel(): ClosablePanel {
  const created = closablePanel(elements.conversationMoveOverlay!, elements.conversationMoveClose!);
  elements.conversationMoveCancel!.addEventListener('click', created.close);
  return created;
}

/** `onMoved` runs after the move, never when the person leaves without one. */
export function openConversationMoveDialog(ids: readonly string[], onMoved?: () => void) {
  const conversations = ids.flatMap((id) => findConversation(id) ?? []);
  if (conversations.length === 0) return;

  const { open, close } = (panel ??= createPanel());
  const move = (folderId: string) => {
    close();
    moveConversationsToCategory(ids, folderId);
    onMoved?.();
  };
  const create = option('folder-plus', '新建文件夹…', async () => {
    const folder = await promptCreateCategory('新建文件夹名称：');
    if (folder) move(folder.id);
  });
  create.classList.add('is-create');

  // Several may lie in several.
  const [single, ...others] = conversations;
  const folders = foldersOf(others.length > 0 ? [] : [single!]);
  const choices = folders.map(({ id, name, conversations: here }) => {
    const choice = option('folder', name || '未命名', () => move(id));
    choice.classList.toggle('is-current', here.length > 0);
    return choice;
  });
  // Others borrow the dialog for questions of their own.
  document.getElementById('conversationMoveTitle')!.textContent = '分类';
  elements.conversationMoveList!.replaceChildren(create, ...choices);
  open();
}

function option(name: string, text: string, choose: () => void): HTMLButtonElement {
  const button = build('button', 'conversation-move-option', icon(name), build('span', 'truncate', text));
  button.type = 'button';
  button.addEventListener('click', choose);
  return button;
}
