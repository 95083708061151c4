/** The composition root: what the page is made of, and the order in which it comes to life. */
import './first.ts';
import './globals.ts';
import './platform/install-entry.ts';
import { startAll } from './base/start.ts';
import { startConversation } from './conversation/index.ts';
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
  ['设置面板', startSettings],
  ['外观开关', startModeSwitches],
  ['主题选择', startThemePicker],
  ['导航栏', startRail],
  ['标题栏', startHeader],
  ['侧栏', startSidePanel],
  ['页面宽度', watchWidth],
  ['对话画面', startConversation],
  ['欢迎说明', openAnnouncementDeferred],
  ['显示页面', () => window.OstrelUiGate?.ready()],
  ['较早的消息', fillUp],
]);
