import { Store } from './store/index.ts';

const reactions: { keys: readonly string[]; react: () => void }[] = [];

/** Registers what to read again when another device has changed one of these keys. */
export function whenChangedElsewhere(keys: readonly string[], react: () => void) {
  reactions.push({ keys, react });
}

/** Keeps this page equal to what the person does on other devices. */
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
