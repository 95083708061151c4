/** The recording whose voice is imitated, in the phone's cache. */
import { splitPart } from '../../../common/parts.ts';
import { APP_FOLDERS, CLONE_SAMPLE, CLONE_SAMPLE_FILE, CLONE_SAMPLE_TYPES } from '../../../common/protocol/server.ts';
import type { PartTree } from '../../../common/protocol/store.ts';
import { toBase64 } from '../../base/base64.ts';
import type { AppData } from '../phone/app-data.ts';

/** A longer recording isn't kept twice: the server has it as a file. */
const SAMPLE_LIMIT = 64 * 1024;
/** What stands in its place. */
export const SAMPLE_MARK = JSON.stringify(`file:${CLONE_SAMPLE_FILE.split('/').pop()}`);

export const isLongSample = (part: string, text: string | null) =>
  part === CLONE_SAMPLE && (text?.length ?? 0) > SAMPLE_LIMIT + '""'.length;

/** Puts the recording back in the place of its mark. False when the file is gone: it then counts as not set. */
export async function restoreSample(data: AppData, parts: PartTree): Promise<boolean> {
  const [settings, name] = splitPart(CLONE_SAMPLE);
  if (parts[settings]?.[name] !== SAMPLE_MARK) return true;
  for (const [ending, type] of Object.entries(CLONE_SAMPLE_TYPES)) {
    const path = `${APP_FOLDERS.server}/${CLONE_SAMPLE_FILE}${ending}`;
    const sample = await data.read(path).catch(() => null);
    if (!sample) continue;
    parts[settings][name] = JSON.stringify(`data:${type};base64,${toBase64(sample)}`);
    return true;
  }
  delete parts[settings][name];
  return false;
}
