import { port } from '../../base/port.ts';
import { createWebBackend } from './backend.ts';
import { openLiveStream } from './live-stream.ts';
import { browserStorage } from './local.ts';
import { createStore } from './store.ts';

/** Whether the server answers: called with each connection and each break of the live stream. */
export const serverReached = port<[isThere: boolean]>('[Store] 显示连接状态时出错:');

/** The server has refused a save. */
export const saveFailed = port<[{ code: string; message: string }]>('[Store] 保存失败的提示没能显示:');

const clientId = `c${Math.random().toString(36).slice(2)}${Date.now().toString(36)}`;

const { store, parts, memoryChange, whenLoaded, saveNow, holdWrites, mayWrite, fillUp, completeNow, catchUp, leave } =
  createStore({
    clientId,
    backend: createWebBackend(clientId, (key) => store.getItem(key)),
    storage: browserStorage,
    listen: (connected, received, cutOff) =>
      openLiveStream(
        clientId,
        () => (serverReached.call(true), connected()),
        received,
        () => (serverReached.call(false), cutOff()),
      ),
    saveFailed(detail) {
      saveFailed.call(detail);
      // For plug-ins.
      window.dispatchEvent(new CustomEvent('ostrel:store-save-failed', { detail }));
    },
  });

/** The page's store. */
export const Store = store;
export { completeNow, fillUp, holdWrites, mayWrite, memoryChange, parts, saveNow, whenLoaded };

/** The page is being hidden or closed: edits that wait for a debounce are written now. */
export const leaving = port<[isClosing: boolean]>('[Store] 离开页面前没能写回:');

addEventListener('pagehide', () => {
  leaving.call(true);
  leave();
});
// A page restored from the back/forward cache never learnt what became of its last beacon.
addEventListener('pageshow', ({ persisted }) => persisted && store._flush());
document.addEventListener('visibilitychange', () => {
  if (document.visibilityState === 'visible') return catchUp();
  // A phone may end a hidden page without another event.
  leaving.call(false);
  store._flush();
});
