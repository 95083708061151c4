/**
 * The composition root: the order in which the page starts. Here stands what its first frame and the first message need.
 * The rest, `rest.ts`, is fetched meanwhile and starts right after that frame.
 */
// Stays above all others, so that it also logs their errors.
import './first.ts';
import './shell/frame/install-button.ts';
import { beginStart, startAll } from './base/start.ts';
import { startConversation } from './conversation/index.ts';
import { RELOAD } from './platform/edition.ts';
import { Store } from './platform/store/index.ts';
import { startFrame } from './shell/frame/index.ts';
import { keepPresses } from './shell/frame/kept-presses.ts';
import { followViewport } from './shell/frame/viewport.ts';
import { loadCharacterCard } from './state/cards/index.ts';
import { loadConversations, loadFavorites } from './state/conversations.ts';
import { loadUserProfile } from './state/profile.ts';
import { loadApiSecrets, loadSettings } from './state/settings/index.ts';
import { watchWidth } from './state/view.ts';
import { firstFrame } from './ui/motion.ts';
import { openAnnouncementDeferred } from './upkeep/welcome-notice.ts';

async function start() {
  await startAll([
    ['页面高度', followViewport],
    ['读取数据', Store.bootstrap],
    ['页面框架', startFrame],
    ['设置', loadSettings],
    ['密钥', loadApiSecrets],
    ['人设', loadCharacterCard],
    ['对话', loadConversations],
    ['收藏', loadFavorites],
    ['用户资料', loadUserProfile],
    ['页面宽度', watchWidth],
    ['对话画面', startConversation],
    ['欢迎说明', openAnnouncementDeferred],
    ['显示页面', () => window.OstrelUiGate?.ready()],
  ]);
  await firstFrame();
  const { startRest } = await import('./rest.ts').catch((cause) => {
    // The user reads this after each message: she can't answer without the rest.
    throw new Error(`页面没有加载完整，她现在不能回复。请${RELOAD}，再重新发送。`, { cause });
  });
  await startRest();
}

keepPresses(beginStart(start));
