import { port } from '../client/base/port.ts';

/**
 * Stands in for the page's store where a test has no page:
 * `vi.mock('<path>/client/platform/store/index.ts', () => import('<path>/test/memory-store.ts'))`.
 */
export const values = new Map<string, string>();

export const leaving = port<[]>('');

/** The keys of all writes and removals so far, in order. */
export const written: string[] = [];

type Listener = (keys: string[]) => void;
const listeners = new Set<Listener>();

export const Store = {
  getItem: (key: string) => values.get(key) ?? null,
  setItem(key: string, value: unknown) {
    written.push(key);
    values.set(key, String(value));
  },
  removeItem(key: string) {
    written.push(key);
    values.delete(key);
  },
  subscribeRemote: (listener: Listener) => void listeners.add(listener),
};

const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

export function emptyStore(content: Record<string, unknown> = {}) {
  values.clear();
  written.length = 0;
  for (const [key, value] of Object.entries(content)) values.set(key, asText(value));
}

/** What another page of the same person writes. */
export function changeElsewhere(key: string, value: unknown) {
  values.set(key, asText(value));
  for (const listener of listeners) listener([key]);
}
