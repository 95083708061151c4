/** The composition root: what the page is made of, and the order in which it comes to life. */
import './first.ts';
import './globals.ts';
import './platform/install-entry.ts';
import { startMultiDeviceSync } from './platform/multi-device-sync.ts';
import { Store } from './platform/store/index.ts';
import { bindHeaderThemeSwitch } from './shell/theme/header-switch.ts';
import { applyStored } from './shell/theme/look.ts';
import { syncViewportHeight } from './shell/viewport.ts';

/** One failing step costs its own share of the page, never the steps after it. */
const START: readonly [name: string, step: () => unknown][] = [
  ['页面高度', syncViewportHeight],
  ['读取数据', Store.bootstrap],
  ['外观', applyStored],
  ['多设备同步', startMultiDeviceSync],
  ['页面控件', bindHeaderThemeSwitch],
  ['显示页面', () => window.OstrelUiGate?.ready()],
];

for (const [name, step] of START) {
  try {
    await step();
  } catch (error) {
    console.error(`[Init] ${name}失败，其余部分照常启动`, error);
  }
}
