/** What the page needs inside the phone app before anything else asks for it: the way to the server in there. */
import { APP_FOLDERS, APP_KEY_FILE } from '../../../common/protocol/server.ts';
import { openAppData } from './app-data.ts';
import { interceptRequests } from './interception.ts';
import { sealedFetch } from './sealed-fetch.ts';
import { startServer } from './server.ts';

export function startPhone() {
  const send = sealedFetch(globalThis.fetch.bind(globalThis), readKey);
  const sendWaitingLines = interceptRequests(send);
  startServer(send);
  void globalThis.__nodeReadyPromise?.then(sendWaitingLines);
  // Set at once: others wait for them while the modules still load.
  globalThis.__nativeModsRootPromise = import('./plugins.ts').then(({ publishModRoot }) => publishModRoot());
  globalThis.__nativeSeedPromise = import('./models.ts').then(({ prepareModels }) => prepareModels());
}

const readKey = async () => (await (await openAppData()).readText(`${APP_FOLDERS.server}/${APP_KEY_FILE}`)).trim();
