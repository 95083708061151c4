import { startAll } from '../base/start.ts';
import { startComposer } from './composer/composer.ts';
import { startCopying } from './history/copied.ts';
import { startRowButtons } from './history/history-view.ts';
import { startPrinting } from './history/printed.ts';
import { startHomeComposer } from './home/draft.ts';
import { startGreeting } from './home/greeting.ts';
import { startQuoteView } from './home/quote-view.ts';
import { startCategoriesDialog } from './list/categories-dialog.ts';
import { startFolderList } from './list/folder-list.ts';
import { startHomeList } from './list/home-list.ts';
import { startMainArea } from './main-area.ts';
import { startNotesPage } from './notes/notes-page.ts';
import { startConversationPromptEditor } from './own-settings/editor.ts';
import { startProfilePanel, startProfileView } from './profile.ts';

/** Starts the views of conversations, favourites and the user's profile. Their records are loaded already. */
export const startConversation = () =>
  startAll([
    ['每日一句', startQuoteView],
    ['头像', startProfileView],
    ['资料面板', startProfilePanel],
    ['输入栏', startComposer],
    ['首页输入栏', startHomeComposer],
    ['消息按钮', startRowButtons],
    ['复制', startCopying],
    ['打印', startPrinting],
    ['会话设定', startConversationPromptEditor],
    ['语笺', startNotesPage],
    ['分类', startCategoriesDialog],
    ['问候', startGreeting],
    ['对话画面', startMainArea],
    ['对话列表', startFolderList],
    ['首页的对话', startHomeList],
  ]);
