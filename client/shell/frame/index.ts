/** Starts what of the shell the first frame shows: the look, and the frame around the screens. */
import { startAll } from '../../base/start.ts';
import { startAnchors } from '../../ui/anchors.ts';
import { startThumbs } from '../../ui/choice.ts';
import { startDisplayPreferences } from '../display.ts';
import { handleSystemBack } from '../narrow/back.ts';
import { startBottomBar } from '../narrow/bottom-bar.ts';
import { startHomeGreeting } from '../narrow/greeting.ts';
import { startHistory } from '../narrow/history.ts';
import { startMemoriesHub } from '../narrow/memories-hub.ts';
import { fadeScrollBars } from '../narrow/scroll-bars.ts';
import { startServerNotices } from '../server-notices.ts';
import { applyStored } from '../theme/look.ts';
import { startModeSwitches } from '../theme/picker.ts';
import { startHeader } from './header.ts';
import { markRail } from './rail-mark.ts';
import { startSidePanel } from './side-panel.ts';

export const startFrame = () =>
  startAll([
    ['外观', applyStored],
    ['显示偏好', startDisplayPreferences],
    ['服务状态', startServerNotices],
    ['外观开关', startModeSwitches],
    ['导航栏的标记', markRail],
    ['文中的链接', startAnchors],
    ['标题栏', startHeader],
    ['侧栏', startSidePanel],
    ['首页问候', startHomeGreeting],
    ['底栏', startBottomBar],
    ['回忆分类', startMemoriesHub],
    ['分段滑块', startThumbs],
    ['滚动条', fadeScrollBars],
    ['返回', startGoingBack],
    ['布局', letLayOut],
  ]);

function startGoingBack() {
  startHistory();
  // The phone's back key may be pressed before `globals.ts` publishes all of this object.
  Object.assign(window, { OstrelHost: { systemBack: handleSystemBack } });
}

/** What is drawn from now on may be measured. */
function letLayOut() {
  const { dataset } = document.documentElement;
  if (dataset.uiBoot) dataset.uiBoot = 'late';
}
