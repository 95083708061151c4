/** Files in the phone app: its own folder, and the user's documents. */
import { toBase64 } from '../../base/base64.ts';
import type { FilePlace, OstrelFilesPlugin } from './shell.ts';

/** The most characters of content that the phone's bridge takes at once. */
export const MAX_DATA = 1_048_576;

/** The size of a piece, which has that length as base64. Divisible by 3, so that the pieces' base64 can be joined. */
const PIECE_BYTES = (MAX_DATA / 4) * 3;

/** The app's own folder, which no other app can read. */
export const appData = (files: OstrelFilesPlugin) => files.Directory?.Data ?? 'DATA';

export const documents = (files: OstrelFilesPlugin) => files.Directory?.Documents ?? 'DOCUMENTS';

/** Writes a file in pieces, or adds to one, and makes missing folders. After a failure, what was written so far remains. */
export async function nativeWriteFile(files: OstrelFilesPlugin, place: FilePlace, content: Blob, isAppended = false) {
  for (let at = 0; at === 0 || at < content.size; at += PIECE_BYTES) {
    const data = toBase64(new Uint8Array(await content.slice(at, at + PIECE_BYTES).arrayBuffer()));
    if (at === 0 && !isAppended) await files.writeFile({ ...place, data, recursive: true });
    else await files.appendFile({ ...place, data });
  }
}
