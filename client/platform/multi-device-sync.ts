import { Store } from './store/index.ts';

const reactions: { keys: readonly string[]; react: () => void }[] = [];

/** Registers a reaction to changes of these keys by another device. */
export function whenChangedElsewhere(keys: readonly string[], react: () => void) {
  reactions.push({ keys, react });
}

/** Follows what the user changes on other devices. */
export function startMultiDeviceSync() {
  Store.subscribeRemote((changed) => {
    for (const { keys, react } of reactions) {
      if (!keys.some((key) => changed.includes(key))) continue;
      try {
        react();
      } catch (error) {
        console.warn('[Store] 应用远端改动时出错（不影响本地）', error);
      }
    }
  });
}
