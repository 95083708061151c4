/** The plug-in store, called the market where the user sees it. */
import { closeOverlay, view } from '../../state/view.ts';
import { marketIndexUrl } from './catalog/index.ts';
import { startDownloadPanel } from './download-panel.ts';
import { openMarket, refreshMarketList, startMarketScreen } from './screen.ts';
import { checkModUpdates, updateModsBatch } from './updates.ts';

export const OstrelMarket = {
  refresh: refreshMarketList,
  open: openMarket,
  // Another overlay that is open, such as the settings, stays: only the market's own is closed. In
  // that case the call does nothing and returns false, so a caller needn't look first.
  close: () => view.overlay === 'market' && closeOverlay(),
  indexUrl: marketIndexUrl,
  checkUpdates: checkModUpdates,
  updateBatch: updateModsBatch,
};

export function startMarket() {
  startMarketScreen();
  startDownloadPanel();
}
