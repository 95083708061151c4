import { BOOT_THEME_KEY } from '../../base/boot-theme.ts';

/** What the store needs of the browser's local storage. */
export type LocalStore = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** Where local storage is forbidden, even naming it throws; so each call does, not the whole page. */
export const browserStorage: LocalStore = {
  getItem: (key) => localStorage.getItem(key),
  setItem: (key, value) => localStorage.setItem(key, value),
  removeItem: (key) => localStorage.removeItem(key),
};

/** The members of `Store` for what stays in this browser. */
export function createLocalMembers(storage: LocalStore) {
  return {
    /** For the staging of other subsystems; failures reach the caller. */
    rawStage: {
      get: (key: string) => storage.getItem(key),
      set: (key: string, value: string) => storage.setItem(key, value),
      remove: (key: string) => storage.removeItem(key),
    },
    /** The look of the last visit, for the first frame of the next. Failures are ignored. */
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
          // As above.
        }
      },
    },
  };
}
