/** What the plug-in host keeps in this browser alone. Without local storage, each page begins anew. */
import { parseJson } from '../../base/json.ts';
import { Store } from '../../platform/store/index.ts';

export function readNote(key: string): unknown {
  try {
    return parseJson(Store.rawStage.get(key) ?? '');
  } catch {
    return null;
  }
}

/** Null removes it. */
export function writeNote(key: string, note: object | null) {
  try {
    if (note) Store.rawStage.set(key, JSON.stringify(note));
    else Store.rawStage.remove(key);
  } catch {
    // The next page finds nothing.
  }
}
