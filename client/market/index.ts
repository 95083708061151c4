/** The user's plug-ins: what is installed, and what the store has. */
import { marketIndexUrl } from './catalog/index.ts';
import { startDownloadPanel } from './download-panel/index.ts';
import { checkModUpdates, updateModsBatch } from './install/updates.ts';
import { startPluginPanel } from './plugin-panel/index.ts';
import { openMarket, refreshMarketList, startMarketScreen } from './screen/index.ts';
import { closeOverlay, view } from '../state/view.ts';

/**
 * `checkUpdates` resolves to the items that `updateBatch` takes, already in the order in which
 * they are to be installed.
 */
export const OstrelMarket = {
  refresh: refreshMarketList,
  open: openMarket,
  // `closeOverlay` isn't told which overlay is meant, so a call while another one is open must not
  // reach it.
  close: () => view.overlay === 'market' && closeOverlay(),
  indexUrl: marketIndexUrl,
  checkUpdates: checkModUpdates,
  updateBatch: updateModsBatch,
};

export function startMarket() {
  startPluginPanel();
  startMarketScreen();
  startDownloadPanel();
}
