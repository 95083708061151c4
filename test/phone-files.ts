/*
 * Keeps a phone's files in a map from full place, such as `DATA/a/b.txt`, to bytes, and offers
 * them through the plug-in interface of the phone's shell. The plug-in's methods go through one
 * wrapper that counts them, and from a chosen call on they no longer do their work or settle.
 * `endAtEachCall` uses this to replay some work on a copy of the same disk, cut off at the first
 * call, then at the second, until the work gets through.
 */
import { Buffer } from 'node:buffer';
import type { FilePlace, OstrelFilesPlugin } from '../client/platform/phone/shell.ts';

const MAX_DATA = 1_048_576;

/** The phone's disk: folders are null, files their bytes. */
export type Disk = Map<string, Uint8Array | null>;

/**
 * The phone shell's files, in memory. `lastCall`: the app is ended by this call, counted from 1, which a write leaves half
 * done; neither it nor any later one answers.
 */
export function phoneFiles(disk: Disk = new Map(), lastCall = Infinity) {
  const counted = { calls: 0 };
  const nowhere = new Promise<never>(() => {});
  // Empty parts are dropped: `a//b/` in `DATA` becomes `DATA/a/b`, and an empty path becomes
  // `DATA` itself.
  const at = ({ path, directory }: FilePlace) => [directory, ...path.split('/').filter(Boolean)].join('/');
  const parentOf = (place: string) => place.slice(0, place.lastIndexOf('/'));
  // The slash keeps `a/bc` from counting as something below `a/b`.
  const below = (place: string) => [...disk.keys()].filter((other) => other.startsWith(`${place}/`));
  // A place without a slash, such as `DATA`, is a folder even without an entry in the map. This
  // also ends the recursion of `makeFolders`.
  const isFolder = (place: string) => !place.includes('/') || disk.get(place) === null;

  function makeFolders(place: string) {
    if (isFolder(place)) return;
    if (disk.has(place)) throw new Error('Not a folder');
    // Folders are set on the way back, from the top down, so a file in the way throws before any
    // folder is made.
    makeFolders(parentOf(place));
    disk.set(place, null);
  }

  function put(place: string, bytes: Uint8Array, recursive = false) {
    if (recursive) makeFolders(parentOf(place));
    if (!isFolder(parentOf(place))) throw new Error('Parent folder doesn’t exist');
    if (isFolder(place)) throw new Error('Is a folder');
    disk.set(place, bytes);
  }

  function decode({ data, encoding }: { data: string; encoding?: 'utf8' }): Uint8Array {
    // The limit applies to the text before it is decoded: in base64, 786,432 bytes just fit.
    if (data.length > MAX_DATA) throw new Error('Too much data for the bridge');
    return Buffer.from(data, encoding ?? 'base64');
  }

  function bytesAt(place: string): Uint8Array {
    const bytes = disk.get(place);
    // Refuses a folder (`null`) and a missing place (`undefined`), but not an empty file, as an
    // empty array is truthy.
    if (!bytes) throw new Error('File does not exist');
    return bytes;
  }

  /** Makes a method of the plug-in. `half` is what the last call still does. */
  function call<Given, Answer>(work: (given: Given) => Answer, half?: (given: Given) => unknown) {
    return async (given: Given): Promise<Answer> => {
      const isLast = ++counted.calls === lastCall;
      if (isLast) half?.(given);
      if (counted.calls >= lastCall) return nowhere;
      return work(given);
    };
  }

  type Write = Parameters<OstrelFilesPlugin['writeFile']>[0];
  const write = (file: Write, share = 1) => {
    const bytes = decode(file);
    // Of 5 bytes, a share of 0.5 leaves 2. The cut is made between bytes, so it can split a
    // character, and the half replaces what the file held before.
    put(at(file), bytes.slice(0, Math.floor(bytes.length * share)), file.recursive);
  };
  const append = (file: Parameters<OstrelFilesPlugin['appendFile']>[0], share = 1) => {
    // A missing file and a folder both count as empty here; `put` then creates the first and
    // refuses the second.
    const [known, added] = [disk.get(at(file)) ?? new Uint8Array(), decode(file)];
    put(at(file), Buffer.concat([known, added.slice(0, Math.floor(added.length * share))]));
  };

  const plugin: OstrelFilesPlugin = {
    Directory: { Data: 'DATA', Documents: 'DOCUMENTS', ExternalStorage: 'EXTERNAL_STORAGE', Cache: 'CACHE' },
    readdir: call((folder) => {
      const place = at(folder);
      if (!isFolder(place)) throw new Error('Folder does not exist');
      const names = below(place).filter((other) => parentOf(other) === place);
      return {
        files: names.map((name) => ({
          name: name.slice(place.length + 1),
          type: isFolder(name) ? 'directory' : 'file',
          size: disk.get(name)?.length ?? 0,
        })),
      };
    }),
    stat: call((place) => {
      if (isFolder(at(place))) return { type: 'directory', size: 0 };
      return { type: 'file', size: bytesAt(at(place)).length };
    }),
    readFile: call((file) => ({ data: Buffer.from(bytesAt(at(file))).toString(file.encoding ?? 'base64') })),
    writeFile: call(write, (file) => write(file, 0.5)),
    appendFile: call(append, (file) => append(file, 0.5)),
    mkdir: call(({ recursive, ...folder }) => {
      if (disk.has(at(folder))) throw new Error('Folder already exists');
      if (recursive) return makeFolders(at(folder));
      if (!isFolder(parentOf(at(folder)))) throw new Error('Parent folder doesn’t exist');
      disk.set(at(folder), null);
    }),
    rmdir: call(
      ({ recursive, ...folder }) => {
        const place = at(folder);
        if (disk.get(place) !== null) throw new Error('Folder does not exist');
        if (!recursive && below(place).length > 0) throw new Error('Folder is not empty');
        for (const inner of [...below(place), place]) disk.delete(inner);
      },
      (folder) => {
        const inner = below(at(folder));
        // With 3 entries below the folder, the first 2 are looked at. Folders among them stay, as
        // their value is `null`.
        for (const each of inner.slice(0, Math.ceil(inner.length / 2))) if (disk.get(each)) disk.delete(each);
      },
    ),
    deleteFile: call((file) => {
      // Called for its error alone, which refuses folders and missing files.
      bytesAt(at(file));
      disk.delete(at(file));
    }),
    rename: call(({ from, to, directory }) => {
      const [source, target] = [from, to].map((path) => at({ path, directory })) as [string, string];
      if (!disk.has(source)) throw new Error('File does not exist');
      if (disk.has(target)) throw new Error('The new name already exists');
      if (!isFolder(parentOf(target))) throw new Error('Parent folder doesn’t exist');
      // The list is complete before the map changes. From `a/b` to `x/z`, the entry `a/b/c` keeps
      // its tail `/c` and becomes `x/z/c`.
      for (const each of [source, ...below(source)]) {
        disk.set(target + each.slice(source.length), disk.get(each)!);
        disk.delete(each);
      }
    }),
    getUri: call((place) => ({ uri: `file:///${at(place)}` })),
  };
  return { plugin, disk, counted };
}

/**
 * Does some work once for each of its calls to the disk, by which the app is ended, and at last undisturbed. `check` gets
 * what is then on the disk.
 */
export async function endAtEachCall(
  before: Disk,
  work: (plugin: OstrelFilesPlugin) => Promise<unknown>,
  check: (after: Disk, lastCall: number) => Promise<void>,
) {
  for (let lastCall = 1, isDone = false; !isDone; lastCall += 1) {
    // The copy shares its byte arrays with `before`, which is harmless as long as methods replace
    // arrays and never write into them.
    const { plugin, disk, counted } = phoneFiles(new Map(before), lastCall);
    // Not awaited, as work that waits for a hanging call never ends. Work of three calls in a row
    // takes four rounds: the last one has no call to hang.
    void work(plugin).finally(() => (isDone = true));
    while (!isDone && counted.calls < lastCall) await new Promise((later) => setTimeout(later, 1));
    await check(disk, lastCall);
  }
}
