import { BOOT_THEME_KEY } from '../../base/boot-theme.ts';

/** What the store needs of the browser's local storage. */
export type LocalStore = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** The browser's local storage; where it is forbidden, each call fails instead of the whole page. */
export const browserStorage: LocalStore = {
  getItem: (key) => localStorage.getItem(key),
  setItem: (key, value) => localStorage.setItem(key, value),
  removeItem: (key) => localStorage.removeItem(key),
};

/** The store's members for what stays on this device. */
export function createLocalMembers(storage: LocalStore) {
  return {
    /** For the staging of other subsystems; failures reach the caller. */
    rawStage: {
      get: (key: string) => storage.getItem(key),
      set: (key: string, value: string) => storage.setItem(key, value),
      remove: (key: string) => storage.removeItem(key),
    },
    /** The look of the last visit, for the first frame of the next; a failure costs no more than that. */
    bootThemeSnapshot: {
      get(): string {
        try {
          return storage.getItem(BOOT_THEME_KEY) ?? '';
        } catch {
          return '';
        }
      },
      set(text: string) {
        try {
          storage.setItem(BOOT_THEME_KEY, text || '');
        } catch {
          // Said above.
        }
      },
    },
  };
}
