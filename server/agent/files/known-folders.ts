import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { inSystem32 } from '../../programs/system.ts';

export const FOLDERS = ['desktop', 'documents', 'downloads', 'pictures'] as const;

/**
 * Where the user's folders really lie. Many have moved them to another drive or into a cloud's folder. One whose place
 * can't be found out is missing: a guess would have the persona write where the user never looks.
 */
export type KnownFolders = Partial<Record<(typeof FOLDERS)[number], string>>;

const GOOD_FOR_MS = 60_000;

export function openKnownFolders(home: string, platform = process.platform): () => Promise<KnownFolders> {
  let latest: Promise<KnownFolders> | undefined;
  let until = 0;

  return () => {
    if (!latest || Date.now() >= until) {
      until = Date.now() + GOOD_FOR_MS;
      latest = findFolders(home, platform).catch(() => {
        // The next one who needs them asks again.
        until = 0;
        return {};
      });
    }
    return latest;
  };
}

async function findFolders(home: string, platform: NodeJS.Platform): Promise<KnownFolders> {
  const moved = platform === 'win32' ? await askRegistry() : platform === 'darwin' ? {} : await readUserDirs(home);
  const places = {
    desktop: join(home, 'Desktop'),
    documents: join(home, 'Documents'),
    downloads: join(home, 'Downloads'),
    pictures: join(home, 'Pictures'),
    ...moved,
  };
  return Object.fromEntries(Object.entries(places).filter(([, path]) => path));
}

/** Where Windows keeps the places of the folders, and what it calls each of them. */
const KEY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Explorer\User Shell Folders`;
const VALUES = {
  desktop: 'Desktop',
  documents: 'Personal',
  downloads: '{374DE290-123F-4565-9164-39C4925E467B}',
  pictures: 'My Pictures',
};

/** Reads the folders from the registry. Only an exported file spells every name right, whatever the code page. */
async function askRegistry(): Promise<KnownFolders> {
  const file = join(tmpdir(), `ostrel-${randomUUID()}.reg`);
  const program = inSystem32('reg.exe');
  try {
    await promisify(execFile)(program, ['export', KEY, file, '/y'], { timeout: 10_000, windowsHide: true });
    const text = await readFile(file, 'utf16le');
    const known = FOLDERS.filter((name) => text.includes(`"${VALUES[name]}"=`));
    return Object.fromEntries(known.map((name) => [name, readValue(text, VALUES[name])]));
  } finally {
    await rm(file, { force: true, maxRetries: 3 }).catch(() => {});
  }
}

/**
 * One value of an exported file: `"Desktop"="D:\\桌面"`, or one with variables as the numbers of its bytes,
 * `"Desktop"=hex(2):25,00,55,00,…`, over several lines. Undefined if it can't be read, or names an unknown variable.
 */
function readValue(text: string, name: string): string | undefined {
  const [, plain, bytes] = text.split(`"${name}"=`)[1]!.match(/^(?:"(.+)"|hex\(2\):((?:[\da-f]{2},?|\\\s+)+))/) ?? [];
  if (plain) return plain.replace(/\\(.)/g, '$1');
  const path = Buffer.from(bytes?.replace(/[^\da-f]/g, '') ?? '', 'hex')
    .toString('utf16le')
    .replace(/\0.*/, '');
  const isKnown = [...path.matchAll(/%([^%]+)%/g)].every(([, variable]) => process.env[variable!]);
  return path && isKnown ? path.replace(/%([^%]+)%/g, (_, variable) => process.env[variable]!) : undefined;
}

/**
 * Reads the folders on Linux, where desktops keep them in a file of shell assignments, such as
 * `XDG_DESKTOP_DIR="$HOME/桌面"`. Without the file, they are where they usually are.
 */
async function readUserDirs(home: string): Promise<KnownFolders> {
  const file = join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs');
  const text = await readFile(file, 'utf8').catch(() => '');
  const lines = text.matchAll(/^[ \t]*XDG_(DESKTOP|DOCUMENTS|DOWNLOAD|PICTURES)_DIR="(.+)"/gm);
  const names = { DESKTOP: 'desktop', DOCUMENTS: 'documents', DOWNLOAD: 'downloads', PICTURES: 'pictures' };
  return Object.fromEntries(
    [...lines].map(([, name, path]) => [
      names[name as keyof typeof names],
      path!.replace(/^\$HOME/, () => home).replace(/\\(.)/g, '$1'),
    ]),
  );
}
