/** The composition root: what the page is made of, and the order in which it comes to life. */
import './first.ts';
import './globals.ts';
import './platform/install-entry.ts';
import { startComposer } from './conversation/composer.ts';
import { startConversationView } from './conversation/conversation-view.ts';
import { startProfilePanel } from './conversation/profile-panel.ts';
import { startProfileView } from './conversation/profile-view.ts';
import { startQuoteView } from './conversation/quote-view.ts';
import { startMultiDeviceSync } from './platform/multi-device-sync.ts';
import { Store } from './platform/store/index.ts';
import { startSettings } from './settings/panel.ts';
import { bindHeaderThemeSwitch } from './shell/theme/header-switch.ts';
import { applyStored } from './shell/theme/look.ts';
import { syncViewportHeight } from './shell/viewport.ts';
import { loadCharacterCard } from './state/cards/index.ts';
import { loadConversations, loadFavorites } from './state/conversations.ts';
import { loadUserProfile } from './state/profile/index.ts';
import { loadApiSecrets, loadSettings } from './state/settings/index.ts';
import { reportFailedSaves } from './ui/toast.ts';

/** One failing step costs its own share of the page, never the steps after it. */
const START: readonly [name: string, step: () => unknown][] = [
  ['页面高度', syncViewportHeight],
  ['读取数据', Store.bootstrap],
  ['外观', applyStored],
  ['设置', loadSettings],
  ['密钥', loadApiSecrets],
  ['保存提醒', reportFailedSaves],
  ['人设', loadCharacterCard],
  ['对话', loadConversations],
  ['收藏', loadFavorites],
  ['用户资料', loadUserProfile],
  ['多设备同步', startMultiDeviceSync],
  ['每日一句', startQuoteView],
  ['头像', startProfileView],
  ['资料面板', startProfilePanel],
  ['设置面板', startSettings],
  ['外观开关', bindHeaderThemeSwitch],
  ['输入栏', startComposer],
  ['对话画面', startConversationView],
  ['显示页面', () => window.OstrelUiGate?.ready()],
];

for (const [name, step] of START) {
  try {
    await step();
  } catch (error) {
    console.error(`[Init] ${name}失败，其余部分照常启动`, error);
  }
}
