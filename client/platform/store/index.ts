import { openLiveStream } from './live-stream.ts';
import { browserStorage } from './local.ts';
import { createStore } from './store.ts';
import { createWebBackend } from './web-backend.ts';

const clientId = `c${Math.random().toString(36).slice(2)}${Date.now().toString(36)}`;

const { store, memoryChange, catchUp, leave } = createStore({
  clientId,
  backend: createWebBackend(clientId),
  storage: browserStorage,
  listen: (connected, received) => openLiveStream(clientId, connected, received),
  saveFailed: (detail) => window.dispatchEvent(new CustomEvent('ostrel:store-save-failed', { detail })),
});

/** The page's store. */
export const Store = store;
export { memoryChange };

addEventListener('pagehide', leave);
// A page that comes back from the browser's cache sends what it had handed over blindly.
addEventListener('pageshow', ({ persisted }) => persisted && store._flush());
document.addEventListener('visibilitychange', () => {
  if (document.visibilityState === 'visible') catchUp();
  // A phone may end a page in the background without another word.
  else store._flush();
});
