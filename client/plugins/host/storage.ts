/**
 * The storage of plug-ins: each has a record of its own, which is saved with the user's data and reaches their other
 * devices. Two pages may write different members of it at the same time.
 */
import { partKey } from '../../../common/parts.ts';
import { MOD_STORAGE_KEY } from '../../../common/protocol/store-keys.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { parts, Store } from '../../platform/store/index.ts';

/** The most that a plug-in may store, in characters of JSON. */
const MOD_STORAGE_MAX = 1024 * 1024;
const FULL = '本插件的 host.storage 超过上限（1024 KB），本次写入被拒绝。请清理不再需要的数据。';

type Data = Record<string, unknown>;

function read(modId: string): Data {
  const data = parseJson(parts.read(partKey(MOD_STORAGE_KEY, modId)) ?? '') ?? wholeRecord()[modId];
  return isRecord(data) ? data : {};
}

function write(modId: string, data: Data) {
  const isApart = parts.below(MOD_STORAGE_KEY).length > 0;
  if (isApart) parts.write(partKey(MOD_STORAGE_KEY, modId), data);
  else parts.write(MOD_STORAGE_KEY, { ...wholeRecord(), [modId]: data });
}

/** The records of all plug-ins in one text, as a backup may have brought them. */
function wholeRecord(): Record<string, unknown> {
  if (parts.below(MOD_STORAGE_KEY).length > 0) return {};
  const all = parseJson(Store.getItem(MOD_STORAGE_KEY) ?? '');
  return isRecord(all) ? all : {};
}

function jsonOf(value: unknown): string {
  try {
    return JSON.stringify(value);
  } catch {
    return '';
  }
}

/** The storage of one plug-in, which keeps whatever JSON can express. */
export function createModStorage(modId: string) {
  return {
    get(key: string, fallback: unknown = null): any {
      const data = read(modId);
      return Object.hasOwn(data, key) ? data[key] : fallback;
    },
    /** Stores a value and returns it. Throws when the plug-in has no room left, and then changes nothing. */
    set<T>(key: string, value: T): T {
      const data = { ...read(modId), [key]: value };
      const json = jsonOf(data);
      if (json.length > MOD_STORAGE_MAX) throw new Error(FULL);
      // Only what JSON keeps of it may reach the parts.
      if (json) write(modId, JSON.parse(json));
      return value;
    },
    remove(key: string) {
      const { [key]: _removed, ...rest } = read(modId);
      write(modId, rest);
    },
    keys: (): string[] => Object.keys(read(modId)),
    all: (): Data => read(modId),
  };
}

/** Where the host's own plug-ins kept their settings before there was a storage for them. */
const LEGACY_MOD_STORAGE = [
  { prefix: 'ostrel_pet_', modId: 'pet', dropsPrefix: true },
  { prefix: 'ostrel_galgame_', modId: 'galgame', dropsPrefix: true },
  { prefix: 'galgame.live2d.', modId: 'galgame', dropsPrefix: false },
  { prefix: 'live2d.', modId: 'galgame', dropsPrefix: false },
];

/** Copies these old settings into the storage, but over nothing that a plug-in has written since. */
export function migrateLegacyModStorage() {
  try {
    for (const { prefix, modId, dropsPrefix } of LEGACY_MOD_STORAGE) {
      const known = read(modId);
      const found = Object.keys(localStorage)
        .filter((key) => key.startsWith(prefix))
        .map((key) => [dropsPrefix ? key.slice(prefix.length) : key, localStorage.getItem(key)] as const)
        .filter(([key]) => key && !Object.hasOwn(known, key));
      if (found.length > 0) write(modId, { ...known, ...Object.fromEntries(found) });
    }
  } catch (error) {
    console.warn('[Mod] 旧版插件的偏好没能搬过来:', error);
  }
}
