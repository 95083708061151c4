import { access, readFile, readlink } from 'node:fs/promises';
import { version } from 'node:os';
import { join } from 'node:path';
import type { AgentSystem } from '../../../common/protocol/agent.ts';
import { searchedFolders } from '../../programs/environment.ts';
import { outputOf } from '../../programs/system.ts';
import { soon } from '../files/progress.ts';

/** What the persona has to know of this computer, so that her commands fit it. */
export async function describeSystem(platform = process.platform): Promise<AgentSystem> {
  const programs = ['git', platform === 'win32' ? 'python' : 'python3'];
  const [name, ...areThere] = await Promise.all([
    nameOf(platform),
    ...programs.map((program) => isInstalled(program, platform)),
  ]);
  return { name, missing: programs.filter((_, at) => !areThere[at]) };
}

async function nameOf(platform: NodeJS.Platform): Promise<string> {
  // `Windows 11 Pro`
  if (platform === 'win32') return /^Windows (Server )?\S+/.exec(version())?.[0] ?? 'Windows';
  if (platform === 'darwin') return `macOS ${await outputOf('sw_vers', '-productVersion')}`.trim();
  const release = await readFile('/etc/os-release', 'utf8').catch(() => '');
  const [name, number] = ['NAME', 'VERSION_ID'].map(
    (key) => new RegExp(`^${key}="?([^"\\n]+)`, 'm').exec(release)?.[1],
  );
  return [name ?? 'Linux', number].filter(Boolean).join(' ');
}

async function isInstalled(program: string, platform: NodeJS.Platform): Promise<boolean> {
  const name = platform === 'win32' ? `${program}.exe` : program;
  const files = searchedFolders(process.env.PATH ?? '').map((folder) => join(folder, name));
  const areThere = await Promise.all(
    files.map((file) => {
      const isThere = access(file).then(
        () => true,
        () => false,
      );
      return soon(isThere, false);
    }),
  );
  const file = files[areThere.indexOf(true)];
  if (!file) return false;
  // On a new Mac, these only offer to install the developer tools, and on Windows, Python opens the store.
  if (platform === 'darwin' && file.startsWith('/usr/bin/')) return (await outputOf('xcode-select', '-p')) !== '';
  return !/AppInstaller/.test(await readlink(file).catch(() => ''));
}
