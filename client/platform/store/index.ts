import { port } from '../../base/port.ts';
import { HAS_EMBEDDED_SERVER, nativeFs } from '../edition.ts';
import { serverReady } from '../phone/server.ts';
import { browserStorage } from './local.ts';
import { createPhoneBackend } from './phone-backend.ts';
import { createStore } from './store.ts';
import { SyncedParts } from './synced-parts.ts';
import { createWebBackend } from './web-backend.ts';

/** Called when the server has refused a save. */
export const saveFailed = port<[{ code: string; message: string }]>('[Store] 保存失败的提示没能显示:');

const clientId = `c${Math.random().toString(36).slice(2)}${Date.now().toString(36)}`;

function tellSaveFailed(detail: { code: string; message: string }) {
  saveFailed.call(detail);
  // Tells plug-ins.
  window.dispatchEvent(new CustomEvent('ostrel:store-save-failed', { detail }));
}

const server = createWebBackend(clientId, (key) => Store.getItem(key));
const backend = HAS_EMBEDDED_SERVER
  ? createPhoneBackend({ server, ready: serverReady, files: nativeFs, page: () => parts, saveFailed: tellSaveFailed })
  : server;

/** The page's values in parts, for lists of thousands of records. Reading them never does I/O. */
export const parts = new SyncedParts({
  clientId,
  backend,
  storage: browserStorage,
  saveFailed: tellSaveFailed,
});

/** The page's values as whole texts. */
export const Store = createStore(parts);

export const { memoryChange, serverReached, whenLoaded } = parts;
export const saveNow = () => parts.saveNow();
export const startNow = () => parts.startNow();
export const fillUp = () => parts.histories.fillUp();
/** Saves nothing any more, until the returned function is called. To be awaited before an import. */
export async function holdWrites(): Promise<() => void> {
  const goOn = parts.outbox.hold();
  const keepOn = await backend.hold?.().catch((error) => {
    goOn();
    throw error;
  });
  return () => {
    keepOn?.();
    goOn();
  };
}
/** Completes when no import holds saves back. For what is saved without this store. */
export const mayWrite = () => parts.outbox.released();

/** Called when the page is being hidden or closed: edits that wait for a debounce are written now. */
export const leaving = port<[isClosing: boolean]>('[Store] 离开页面前没能写回:');

addEventListener('pagehide', () => {
  leaving.call(true);
  parts.outbox.leave();
});
// A page restored from the back/forward cache never learnt what became of its last beacon.
addEventListener('pageshow', ({ persisted }) => persisted && Store._flush());
document.addEventListener('visibilitychange', () => {
  if (document.visibilityState === 'visible') return parts.catchUp();
  // A phone may end a hidden page without another event.
  leaving.call(false);
  Store._flush();
  parts.outbox.keepAll();
});
