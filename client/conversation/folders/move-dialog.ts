/** The question for the folder of one or several conversations. */
import { findConversation } from '../../state/app-state.ts';
import { closeListDialog, openListDialog } from '../../ui/list-dialog.ts';
import { foldersOf, moveConversationsToCategory } from '../lifecycle/folders.ts';
import { promptCreateCategory } from '../lifecycle/questions.ts';

/** `onMoved` runs after the move, not when the user cancels. */
export function openConversationMoveDialog(ids: readonly string[], onMoved?: () => void) {
  const conversations = ids.flatMap((id) => findConversation(id) ?? []);
  if (conversations.length === 0) return;

  const move = (folderId: string) => {
    closeListDialog();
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
  openListDialog('分类', [
    { text: '新建文件夹…', icon: 'folder-plus', isCreate: true, choose: create },
    ...folders.map(({ id, name, conversations: here }) => ({
      text: name || '未命名',
      icon: 'folder',
      isCurrent: here.length > 0,
      choose: () => move(id),
    })),
  ]);
}
