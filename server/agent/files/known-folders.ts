import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

export const FOLDERS = ['desktop', 'documents', 'downloads'] as const;

/** Where the user's folders really lie. Many have moved them to another drive or into a cloud's folder. */
export type KnownFolders = Record<(typeof FOLDERS)[number], string>;

const GOOD_FOR_MS = 10 * 60_000;
/**
 * The wait after a failure before the system is asked again. Meanwhile, the folders are taken to be where they usually
 * are.
 */
const ASK_AGAIN_MS = 60_000;

export function openKnownFolders(home: string, platform = process.platform): () => Promise<KnownFolders> {
  const usual = {
    desktop: join(home, 'Desktop'),
    documents: join(home, 'Documents'),
    downloads: join(home, 'Downloads'),
  };
  let latest: Promise<KnownFolders> | undefined;
  let until = 0;

  async function ask() {
    try {
      const found = platform === 'win32' ? await askWindows() : platform === 'darwin' ? {} : await readUserDirs(home);
      return { ...usual, ...found };
    } catch {
      until = Date.now() + ASK_AGAIN_MS;
      return usual;
    }
  }

  return () => {
    if (!latest || Date.now() >= until) {
      until = Date.now() + GOOD_FOR_MS;
      latest = ask();
    }
    return latest;
  };
}

/**
 * Reads the folders from the registry, as Explorer shows them. In Base64, no code page of the console can spoil the
 * names.
 */
const SCRIPT = `
$folders = Get-ItemProperty 'HKCU:\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'
$paths = $folders.Desktop, $folders.Personal, $folders.'{374DE290-123F-4565-9164-39C4925E467B}'
[Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($paths -join '|'))`;

async function askWindows(): Promise<Partial<KnownFolders>> {
  const powershell = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32/WindowsPowerShell/v1.0/powershell.exe');
  const args = ['-NoProfile', '-NonInteractive', '-Command', SCRIPT];
  const { stdout } = await promisify(execFile)(powershell, args, { timeout: 5000, windowsHide: true });
  const paths = Buffer.from(stdout, 'base64').toString().split('|');
  return Object.fromEntries(FOLDERS.map((name, at) => [name, paths[at]]).filter(([, path]) => path));
}

/**
 * Reads the folders on Linux, where desktops keep them in a file of shell assignments, such as
 * `XDG_DESKTOP_DIR="$HOME/桌面"`.
 */
async function readUserDirs(home: string): Promise<Partial<KnownFolders>> {
  const text = await readFile(join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'), 'utf8');
  const lines = text.matchAll(/^\s*XDG_(DESKTOP|DOCUMENTS|DOWNLOAD)_DIR="(.+)"/gm);
  const names = { DESKTOP: 'desktop', DOCUMENTS: 'documents', DOWNLOAD: 'downloads' };
  return Object.fromEntries(
    [...lines].map(([, name, path]) => [
      names[name as keyof typeof names],
      path!.replace(/^\$HOME/, () => home).replace(/\\(.)/g, '$1'),
    ]),
  );
}
