/** What the page needs inside the phone app before anything else asks for it: the way to the server in there. */
import { withAppKey } from './app-key.ts';
import { interceptRequests } from './interception.ts';
import { startServer } from './server.ts';

export function startPhone() {
  const send = withAppKey(globalThis.fetch.bind(globalThis));
  const sendWaitingLines = interceptRequests(send);
  startServer(send);
  void globalThis.__nodeReadyPromise?.then(sendWaitingLines);
  // Set at once: others wait for them while the modules still load.
  globalThis.__nativeModsRootPromise = import('./plugins.ts').then(({ publishModRoot }) => publishModRoot());
  globalThis.__nativeSeedPromise = import('./models.ts').then(({ prepareModels }) => prepareModels());
}
