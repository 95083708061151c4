import { port } from '../../base/port.ts';
import { createWebBackend } from './backend.ts';
import { openLiveStream } from './live-stream.ts';
import { browserStorage } from './local.ts';
import { createStore } from './store.ts';

/** Whether the server answers, told with each connection and each break of the live stream. */
export const serverReached = port<[isThere: boolean]>('[Store] 显示连接状态时出错:');

const clientId = `c${Math.random().toString(36).slice(2)}${Date.now().toString(36)}`;

const { store, parts, memoryChange, fillUp, catchUp, leave } = createStore({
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
  saveFailed: (detail) => window.dispatchEvent(new CustomEvent('ostrel:store-save-failed', { detail })),
});

/** The page's store. */
export const Store = store;
export { fillUp, memoryChange, parts };

/** The person leaves, perhaps for good: whoever holds back what was typed writes it now. */
export const leaving = port<[]>('[Store] 离开页面前没能写回:');

addEventListener('pagehide', () => {
  leaving.call();
  leave();
});
// A page that comes back from the browser's cache sends what it had handed over blindly.
addEventListener('pageshow', ({ persisted }) => persisted && store._flush());
document.addEventListener('visibilitychange', () => {
  if (document.visibilityState === 'visible') return catchUp();
  // A phone may end a page in the background without another word.
  leaving.call();
  store._flush();
});
