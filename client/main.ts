/** The composition root: what the page is made of, and the order in which it starts. */
// Stays above all others, so that it also logs their errors.
import './first.ts';
import './globals.ts';
import './shell/frame/install-button.ts';
import { startAgent } from './agent/index.ts';
import { startScheduledTasks } from './agent/tasks/index.ts';
import { startAll } from './base/start.ts';
import { startConversation } from './conversation/index.ts';
import { startMemory } from './memory/index.ts';
import { startMultiDeviceSync } from './platform/multi-device-sync.ts';
import { fillUp, Store } from './platform/store/index.ts';
import { OstrelMods } from './plugins/host/index.ts';
import { startPlugins } from './plugins/index.ts';
import { startSettings } from './settings/index.ts';
import { followViewport } from './shell/frame/viewport.ts';
import { startShell } from './shell/index.ts';
import { startSpeech } from './speech/index.ts';
import { loadCharacterCard } from './state/cards/index.ts';
import { loadConversations, loadFavorites } from './state/conversations.ts';
import { loadUserProfile } from './state/profile.ts';
import { loadApiSecrets, loadSettings } from './state/settings/index.ts';
import { watchWidth } from './state/view.ts';
import { startUpkeep } from './upkeep/index.ts';
import { openAnnouncementDeferred } from './upkeep/welcome-notice.ts';

let announcementPending = false;

await startAll([
  ['页面高度', followViewport],
  ['读取数据', Store.bootstrap],
  ['页面框架', startShell],
  ['设置', loadSettings],
  ['密钥', loadApiSecrets],
  ['人设', loadCharacterCard],
  ['对话', loadConversations],
  ['收藏', loadFavorites],
  ['用户资料', loadUserProfile],
  ['记忆', startMemory],
  ['多设备同步', startMultiDeviceSync],
  ['页面宽度', watchWidth],
  ['AI 操作', startAgent],
  ['设置面板', startSettings],
  ['对话画面', startConversation],
  ['语音', startSpeech],
  ['插件', startPlugins],
  ['日志、备份和公告', startUpkeep],
  ['欢迎说明', () => void (announcementPending = openAnnouncementDeferred())],
  ['插件的开场', () => OstrelMods.markAppReady({ announcementPending })],
  ['显示页面', () => window.OstrelUiGate?.ready()],
  ['定时任务', startScheduledTasks],
  ['较早的消息', fillUp],
]);
