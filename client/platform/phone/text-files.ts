/** Text files in the phone app's own folder. */
import { inSlices } from '../../base/in-slices.ts';
import { appData, MAX_DATA } from './files.ts';
import type { OstrelFilesPlugin } from './shell.ts';

/** Reads a file; empty when there is none. */
export async function readText(files: OstrelFilesPlugin, path: string): Promise<string> {
  const place = { path, directory: appData(files) };
  const { data = '' } = await files.readFile({ ...place, encoding: 'utf8' }).catch(() => ({ data: '' }));
  return data;
}

/** Writes texts into a file, or adds them to it. Completes with their length. */
export async function writeText(
  files: OstrelFilesPlugin,
  path: string,
  texts: Iterable<string>,
  isAdded = false,
): Promise<number> {
  let [length, waiting] = [0, ''];
  async function write(data: string) {
    const piece = { path, directory: appData(files), data, encoding: 'utf8' } as const;
    await (isAdded || length > 0 ? files.appendFile(piece) : files.writeFile(piece));
    length += data.length;
    waiting = waiting.slice(data.length);
  }
  // Making the texts may take a while.
  for await (const text of inSlices(texts)) {
    waiting += text;
    while (waiting.length > MAX_DATA) await write(pieceOf(waiting));
  }
  await write(waiting);
  return length;
}

/** The beginning of a text, never half a character: that would be lost. */
const pieceOf = (text: string) => text.slice(0, /[\uD800-\uDBFF]/.test(text[MAX_DATA - 1]!) ? MAX_DATA - 1 : MAX_DATA);

/** Deletes a file, if there is one. */
export async function removeFile(files: OstrelFilesPlugin, path: string) {
  const place = { path, directory: appData(files) };
  try {
    await files.deleteFile(place);
  } catch (error) {
    const isThere = await files.stat(place).then(
      () => true,
      () => false,
    );
    if (isThere) throw error;
  }
}
