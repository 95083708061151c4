import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { commandEnvironment } from '../../../programs/environment.ts';

/** Settings that name programs which git runs even when it only reads. */
const PROGRAM =
  /^(core\.(fsmonitor|sshcommand|alternaterefscommand)|filter\..*|diff\.external|diff\..*\.(textconv|command)|gpg\..*program|trace2\..*)$/;
const HARMLESS = /^(true|false|git[ -]lfs [\w -]+(%f)?|gpg2?)?$/;
/** Settings that make it look into other folders, fetch what is missing, or run programs by way of git-lfs. */
const RISKY =
  /^(core\.worktree|extensions\.partialclone|remote\..*\.promisor|alias\.lfs|lfs\.(extension|customtransfer)\..*)$/;
/** Git runs it when `git diff` has found files that were only touched. */
const HOOK = 'hooks/post-index-change';
/** Submodules have this mode. */
const SUBMODULE = /^160000 [^\t]*\t(.*)$/s;

/** The server waits for the look into each of them. */
const MOST_FOLDERS = 20;

/** A repository's settings and hooks are files like any other, which she may have written herself. */
export function gitRunsOthers(folders: readonly string[]): boolean {
  const repositories = new Set(folders.map(existingFolder));
  for (const folder of repositories) {
    // Submodules join them, and may lead in a circle.
    if (repositories.size > MOST_FOLDERS || runsOthersIn(folder)) return true;
    const submodules = submodulesOf(folder);
    if (!submodules) return true;
    submodules.forEach((submodule) => repositories.add(submodule));
  }
  return false;
}

/** One that the command makes itself will be governed by the folder above it. */
const existingFolder = (folder: string): string => (existsSync(folder) ? folder : existingFolder(dirname(folder)));

/** Started in the folder, Windows would take a `git.exe` from there. */
const ask = (folder: string, ...args: string[]) =>
  spawnSync('git', ['-C', folder, ...args], {
    env: commandEnvironment(process.env),
    encoding: 'utf8',
    windowsHide: true,
    maxBuffer: 64 * 1024 * 1024,
    timeout: 5000,
  });

function runsOthersIn(folder: string): boolean {
  const settings = ask(folder, 'config', '--list', '-z');
  // Only after a look at them is it safe to ask for more.
  if (settings.status !== 0 || settings.stdout.split('\0').some(isRisky)) return true;
  const hook = ask(folder, 'rev-parse', '--git-path', HOOK).stdout.trimEnd();
  return hook !== '' && existsSync(resolve(folder, hook));
}

/** `git status` also looks into these, by their own settings. Null when they can't be listed. */
function submodulesOf(folder: string): string[] | null {
  const files = ask(folder, 'ls-files', '--stage', '-z', ':/');
  if (files.error) return null;
  return files.stdout
    .split('\0')
    .flatMap((entry) => SUBMODULE.exec(entry)?.[1] ?? [])
    .map((path) => join(folder, path))
    .filter((submodule) => existsSync(join(submodule, '.git')));
}

function isRisky(setting: string): boolean {
  const [name = '', ...value] = setting.split('\n');
  return RISKY.test(name) || (PROGRAM.test(name) && !HARMLESS.test(value.join('\n')));
}
