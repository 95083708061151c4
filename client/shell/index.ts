/** Starts the ways from the page's frame to screens of other subsystems, and the screens of its own. */
import { startAll } from '../base/start.ts';
import { firstModsLoaded, OstrelHost, themeHost } from '../plugins/host/host.ts';
import { watchOwnPanels } from '../plugins/host/own-panels.ts';
import { startAchievements } from './achievements/index.ts';
import { startRail } from './frame/rail.ts';
import { startLostKeys } from './lost-keys.ts';
import { handleSystemBack } from './narrow/back.ts';
import { startMine } from './narrow/mine.ts';
import { startMoreSheet } from './narrow/more-sheet.ts';
import { forgetRemembered } from './theme/choice.ts';
import { OstrelTheme } from './theme/index.ts';
import { startThemePicker } from './theme/picker.ts';

/**
 * Each entry pairs a label with a function that takes no arguments.
 */
export const startShell = () =>
  startAll([
    ['主题选择', startThemePicker],
    ['插件的主题', letPluginsAddThemes],
    ['导航栏', startRail],
    ['更多', startMoreSheet],
    ['我的', startMine],
    ['手机的返回键', letPhoneGoBack],
    ['成就', startAchievements],
    ['丢失的密钥', startLostKeys],
  ]);

/**
 * OstrelTheme is provided at once, whereas forgetRemembered is only registered here and runs when
 * firstModsLoaded is called.
 */
function letPluginsAddThemes() {
  themeHost.provide(OstrelTheme);
  firstModsLoaded.add(forgetRemembered);
}

/**
 * Without watchOwnPanels, the panels that plug-ins show by themselves would not count as open
 * layers, and a press of the back key would pass over them to what lies below.
 */
function letPhoneGoBack() {
  watchOwnPanels();
  OstrelHost.systemBack = handleSystemBack;
}
