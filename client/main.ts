/** The composition root: what the page is made of, and the order in which it comes to life. */
import './first.ts';
import './globals.ts';
import './platform/install-entry.ts';
import { startAll } from './base/start.ts';
import { startComposer } from './conversation/composer/composer.ts';
import { startCategoriesDialog } from './conversation/folders/categories-dialog.ts';
import { startRowButtons } from './conversation/history/row-buttons.ts';
import { startGreeting } from './conversation/home/greeting.ts';
import { startQuoteView } from './conversation/home/quote-view.ts';
import { startFolderList } from './conversation/list/folder-list.ts';
import { startMainArea } from './conversation/main-area.ts';
import { startNotesPage } from './conversation/notes/notes-page.ts';
import { startConversationPromptEditor } from './conversation/own-settings/editor.ts';
import { startProfilePanel } from './conversation/profile/profile-panel.ts';
import { startProfileView } from './conversation/profile/profile-view.ts';
import { startMultiDeviceSync } from './platform/multi-device-sync.ts';
import { fillUp, Store } from './platform/store/index.ts';
import { openAnnouncementDeferred } from './services/welcome-notice.ts';
import { startSettings } from './settings/panel.ts';
import { startDisplayPreferences } from './shell/display-view.ts';
import { startHeader } from './shell/frame/header.ts';
import { startRail } from './shell/frame/rail.ts';
import { startSidePanel } from './shell/frame/side-panel.ts';
import { followViewport } from './shell/frame/viewport.ts';
import { startServerNotices } from './shell/server-notices.ts';
import { applyStored } from './shell/theme/look.ts';
import { startModeSwitches } from './shell/theme/mode-switch.ts';
import { startThemePicker } from './shell/theme/picker.ts';
import { loadCharacterCard } from './state/cards/index.ts';
import { loadConversations, loadFavorites } from './state/conversations.ts';
import { loadUserProfile } from './state/profile/index.ts';
import { loadApiSecrets, loadSettings } from './state/settings/index.ts';
import { watchWidth } from './state/view.ts';

await startAll([
  ['页面高度', followViewport],
  ['读取数据', Store.bootstrap],
  ['外观', applyStored],
  ['显示偏好', startDisplayPreferences],
  ['设置', loadSettings],
  ['密钥', loadApiSecrets],
  ['服务状态', startServerNotices],
  ['人设', loadCharacterCard],
  ['对话', loadConversations],
  ['收藏', loadFavorites],
  ['用户资料', loadUserProfile],
  ['多设备同步', startMultiDeviceSync],
  ['每日一句', startQuoteView],
  ['头像', startProfileView],
  ['资料面板', startProfilePanel],
  ['设置面板', startSettings],
  ['外观开关', startModeSwitches],
  ['主题选择', startThemePicker],
  ['输入栏', startComposer],
  ['消息按钮', startRowButtons],
  ['会话设定', startConversationPromptEditor],
  ['语笺', startNotesPage],
  ['分类', startCategoriesDialog],
  ['导航栏', startRail],
  ['标题栏', startHeader],
  ['侧栏', startSidePanel],
  ['问候', startGreeting],
  ['页面宽度', watchWidth],
  ['对话画面', startMainArea],
  ['对话列表', startFolderList],
  ['欢迎说明', openAnnouncementDeferred],
  ['显示页面', () => window.OstrelUiGate?.ready()],
  ['较早的消息', fillUp],
]);
