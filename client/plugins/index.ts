/** The user's plug-ins: the host that runs them, the panel of the installed ones, and the store. */
import { startAll } from '../base/start.ts';
import { startMods } from './host/index.ts';
import { startPluginPanel } from './panel/index.ts';
import { startMarket } from './store/index.ts';

export const startPlugins = () =>
  startAll([
    ['插件', startMods],
    ['插件面板', startPluginPanel],
    ['插件市场', startMarket],
  ]);
