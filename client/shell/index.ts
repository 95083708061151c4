/**
 * Starts what surrounds the screens: their look, the frame with its ways to each of them, and notices of the server.
 */
import { startAll } from '../base/start.ts';
import { firstModsLoaded, OstrelHost, themeHost } from '../plugins/host/host.ts';
import { watchOwnPanels } from '../plugins/host/own-panels.ts';
import { startAnchors } from '../ui/anchors.ts';
import { startThumbs } from '../ui/choice.ts';
import { startAchievements } from './achievements/index.ts';
import { startDisplayPreferences } from './display.ts';
import { startHeader } from './frame/header.ts';
import { startRail } from './frame/rail.ts';
import { startSidePanel } from './frame/side-panel.ts';
import { handleSystemBack } from './narrow/back.ts';
import { startBottomBar } from './narrow/bottom-bar.ts';
import { startHomeGreeting } from './narrow/greeting.ts';
import { startHistory } from './narrow/history.ts';
import { startMemoriesHub } from './narrow/memories-hub.ts';
import { startMine } from './narrow/mine.ts';
import { startMoreSheet } from './narrow/more-sheet.ts';
import { fadeScrollBars } from './narrow/scroll-bars.ts';
import { startServerNotices } from './server-notices.ts';
import { forgetRemembered } from './theme/choice.ts';
import { OstrelTheme } from './theme/index.ts';
import { applyStored } from './theme/look.ts';
import { startModeSwitches, startThemePicker } from './theme/picker.ts';

export const startShell = () =>
  startAll([
    ['外观', applyStored],
    ['显示偏好', startDisplayPreferences],
    ['服务状态', startServerNotices],
    ['外观开关', startModeSwitches],
    ['主题选择', startThemePicker],
    ['插件的主题', letPluginsAddThemes],
    ['导航栏', startRail],
    ['文中的链接', startAnchors],
    ['标题栏', startHeader],
    ['侧栏', startSidePanel],
    ['首页问候', startHomeGreeting],
    ['更多', startMoreSheet],
    ['底栏', startBottomBar],
    ['回忆分类', startMemoriesHub],
    ['分段滑块', startThumbs],
    ['滚动条', fadeScrollBars],
    ['我的', startMine],
    ['返回', startGoingBack],
    ['成就', startAchievements],
  ]);

function letPluginsAddThemes() {
  themeHost.provide(OstrelTheme);
  firstModsLoaded.add(forgetRemembered);
}

function startGoingBack() {
  watchOwnPanels();
  startHistory();
  OstrelHost.systemBack = handleSystemBack;
}
