import { port } from '../client/base/port.ts';
import type { Arrived } from '../client/platform/store/copy.ts';
import { browserStorage, createLocalMembers } from '../client/platform/store/local.ts';
import { changesTo, changesToText, Parts, valueKeyOf } from '../common/parts.ts';
import type { StorePatch } from '../common/protocol/store.ts';

/** The values of a store in memory, which stands in for the page's own in all tests of the page's modules. */
let held = new Parts();

/** The length of all that was written so far. */
export let writtenLength = 0;

function put(patch: StorePatch): string[] {
  for (const [part, text] of Object.entries(patch)) {
    held.put(part, text);
    writtenLength += text?.length ?? 0;
  }
  return Object.keys(patch);
}

export const values = {
  get: (key: string) => held.read(key) ?? undefined,
  has: (key: string) => held.get(key) !== undefined,
  set: (key: string, text: string) => put(changesToText(held, key, text)),
};

export const leaving = port<[]>('');
export const serverReached = port<[isThere: boolean]>('');
export const memoryChange = port<[]>('');
export const whenLoaded = Promise.resolve();
export const startNow = () => {};
export const saveNow = async () => {};
export const mayWrite = async () => {};
/** Whether the page is kept from writing. */
export let isHeld = false;
export function holdWrites() {
  isHeld = true;
  return () => void (isHeld = false);
}
export const saveFailed = port<[detail: { code: string; message: string }]>('');

/** The keys of all writes and removals so far, in order. */
export const written: string[] = [];

export const Store = {
  getItem: (key: string) => held.read(key),
  setItem(key: string, value: unknown) {
    if (values.set(key, String(value)).length > 0) written.push(key);
  },
  removeItem(key: string) {
    written.push(key);
    held.put(key, null);
  },
  _flush() {},
  clientId: () => 'page',
  ...createLocalMembers(browserStorage),
};

export const parts = {
  read: (part: string, leaveOut?: string) => held.read(part, leaveOut),
  readRecord: (part: string, leaveOut?: string) => held.readRecord(part, leaveOut),
  below: (part: string) => held.below(part),
  write(part: string, value: unknown) {
    if (put(changesTo(held, part, value)).length > 0) written.push(valueKeyOf(part));
  },
  changed: port<[parts: string[]]>(''),
  refresh: async () => true,
  isCut: (list: string) => earlier.has(list),
  loadHistory: async (list: string, count?: number) => bringHistory(list, count),
  loadHistoryNow: (list: string) => bringHistory(list),
  historiesArrived: port<[ReadonlyMap<string, Arrived>]>(''),
  outbox: { unconfirmed: (): StorePatch => ({}) },
};

const earlier = new Map<string, StorePatch>();

/** Leaves the page with the end of a history, as it is after a start. The rest comes with `loadHistory`. */
export function cutHistory(list: string, kept = 2) {
  const all = held.below(list);
  const gone = all.slice(0, Math.max(0, all.length - kept));
  earlier.set(list, Object.fromEntries(gone.map((part) => [part, held.get(part)!])));
  for (const part of gone) held.put(part, null);
}

function bringHistory(list: string, count = Infinity) {
  const left = Object.entries(earlier.get(list) ?? {});
  const missing = Math.max(0, count - held.below(list).length);
  const come = left.splice(-missing, missing).filter(([part]) => held.get(part) === undefined);
  if (left.length > 0) earlier.set(list, Object.fromEntries(left));
  else earlier.delete(list);
  if (come.length === 0) return;
  put(Object.fromEntries(come));
  parts.historiesArrived.call(new Map([[list, { earlier: come.map(([part]) => part), completed: [] }]]));
}

/** A part as it lies in the store, whole or damaged. */
export const putPart = (part: string, text: string | null) => held.put(part, text);

const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

export function emptyStore(content: Record<string, unknown> = {}) {
  held = new Parts();
  earlier.clear();
  written.length = 0;
  for (const [key, value] of Object.entries(content)) values.set(key, asText(value));
}

/** Changes a value as another page of the same person would. */
export function changeElsewhere(key: string, value: unknown) {
  parts.changed.call(values.set(key, asText(value)));
}
