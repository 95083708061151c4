/** What older versions of the phone app have left: whole values in one file. The server may have none of them. */
import { recordIn } from '../../../common/json.ts';
import { inParts } from '../../../common/parts.ts';
import type { AppData } from '../phone/app-data.ts';
import type { LoadedStore } from './backend.ts';
import { restoreSample } from './cache-sample.ts';
import { isDataKey } from './keys.ts';

/** The newest first. */
const OLD_FILES = ['store.cache.json', 'store.json'];

/** Every server counts more damage than this, so the page gives it what it has never had. */
const UNDELIVERED = -1;

/** What an older version has left; null when there is nothing. Rejects when that can't be read now. */
export async function readOldFile(data: AppData): Promise<LoadedStore | null> {
  for (const file of OLD_FILES) {
    const text = await data.readText(file);
    if (!text && (await data.stat(file).catch(() => null))?.size) throw new Error(`${file} can’t be read`);
    const values = Object.entries(recordIn(text) ?? {}).filter(([key]) => isDataKey(key));
    if (values.length === 0) continue;
    const parts = inParts(Object.fromEntries(values));
    await restoreSample(data, parts);
    return { parts, whole: true, rev: 0, damage: UNDELIVERED, cut: [] };
  }
  return null;
}

/** To be called once the server has confirmed what they held. The user's keys may lie in there. */
export async function deleteOldFiles(data: AppData) {
  // The oldest goes first: the app may be ended in between.
  for (const file of OLD_FILES.toReversed()) await data.deleteFile(file);
}
