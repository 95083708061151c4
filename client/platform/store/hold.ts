import type { LocalStore } from './local.ts';

/**
 * Keeps this page from writing anything while a backup is being imported, and after that until it is loaded anew: what it
 * has in memory is older than what the backup has brought.
 */
export function createHold(storage: LocalStore) {
  let isHeld = false;
  let waiting: (() => void)[] = [];

  return {
    isHeld: () => isHeld,
    begin: () => void (isHeld = true),
    /** The import has failed: the page goes on. */
    end() {
      isHeld = false;
      for (const go of waiting) go();
      waiting = [];
    },
    /** Completes when the page may write. */
    over: () => new Promise<void>((go) => (isHeld ? void waiting.push(go) : go())),
    /** The next page would take what is staged for newer than the backup. */
    storage: {
      ...storage,
      setItem(key, value) {
        if (!isHeld) storage.setItem(key, value);
      },
    } satisfies LocalStore,
  };
}

export type Hold = ReturnType<typeof createHold>;
