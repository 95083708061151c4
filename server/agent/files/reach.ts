import type { BigIntStats } from 'node:fs';
import { lstat, readdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Refused } from '../../http.ts';
import type { AgentSetting } from '../setting.ts';
import { makeFolder } from './make-folder.ts';
import { progress, soon } from './progress.ts';
import { configuredPath, identity, identityOf, isWithin, upwards } from './real-paths.ts';

/** The folders by which it is decided what file operations may touch. */
export type Grounds = Pick<AgentSetting, 'dataDir' | 'programDir' | 'workspace' | 'home'>;

const outOfReach = (message: string) => new Refused(403, 'OUT_OF_REACH', message);

/** Makes the workspace, if it isn't there yet. */
export async function openWorkspace({ workspace, dataDir, programDir }: Omit<Grounds, 'home'>) {
  const path = await configuredPath(workspace);
  for (const folder of [dataDir, programDir]) if (await isWithin(path, folder)) throw misplaced(workspace, folder);
  await makeFolder(workspace);
}

/**
 * Checks the workspace at the server's start, by the names alone: it may lie on a drive that doesn't answer. Throws with
 * a message for the user.
 */
export function checkWorkspace({ workspace, dataDir, programDir }: Omit<Grounds, 'home'>) {
  for (const folder of [dataDir, programDir])
    if (upwards(workspace).includes(folder)) throw misplaced(workspace, folder);
}

const misplaced = (workspace: string, folder: string) =>
  outOfReach(`AI 的工作区 ${workspace} 不能放在 ${folder} 里。请用 OSTREL_WORKSPACE 换一个文件夹。`);

// All following checks take real paths, and throw when the persona has to keep her hands off.

export async function checkReadable(path: string, { dataDir }: Grounds) {
  if (await isWithin(path, dataDir)) throw inData(path);
}

const inData = (path: string) =>
  outOfReach(`${path} 在本程序的数据目录里。那里存着用户的对话和密钥，AI 不能看，也不能改。`);

/** Refuses a file of the program's own data under a second path: a hard link doesn't tell of the first. */
export async function checkNotLinked(file: BigIntStats, { dataDir }: Grounds) {
  if (file.nlink < 2n) return;
  for (const name of await readdir(dataDir, { recursive: true })) {
    if ((await identityOf(join(dataDir, name))) === identity(file)) throw inData(name);
  }
}

export async function checkChangeable(path: string, grounds: Grounds) {
  await checkReadable(path, grounds);
  if (await isWithin(path, grounds.programDir)) throw outOfReach(`${path} 是本程序自己的文件，AI 只能看，不能改。`);
}

/** `documents`: the user's desktop and the like, which may also lie on a drive that doesn't answer. */
export async function checkDeletable(path: string, grounds: Grounds, documents: readonly string[] = []) {
  if (dirname(path) === path) throw outOfReach(`${path} 是整个磁盘，不能删除。`);
  await checkChangeable(dirname(path), grounds);
  const needed = [grounds.home, grounds.workspace, grounds.dataDir, grounds.programDir];
  // A configured path may lead through links, which are needed as well.
  const ways = [...needed, ...(await Promise.all(needed.map(configuredPath)))].flatMap(upwards);
  const identities = await Promise.all([
    ...ways.map((way) => identityOf(way, lstat)),
    ...documents.flatMap((folder) => [soon(identityOf(folder, lstat), ''), soon(identityOf(folder), '')]),
  ]);
  if (identities.includes(await identityOf(path, lstat)))
    throw outOfReach(
      `${path} 不能删除：它是用户目录、桌面这类文件夹、AI 的工作区、本程序或本程序的数据，或者装着其中一个。`,
    );
  if (await holdsDrive(path, (await stat(dirname(path))).dev))
    throw outOfReach(`${path} 不能删除：它是另一个磁盘，或者里面连着另一个磁盘。`);
}

/** Whether another drive is mounted in a folder: all of it would be deleted, too. */
async function holdsDrive(path: string, drive: number): Promise<boolean> {
  const found = await lstat(path);
  if (!found.isDirectory()) return false;
  if (found.dev !== drive) return true;
  const folders = (await readdir(path, { withFileTypes: true })).filter((entry) => entry.isDirectory());
  progress.steps++;
  return (await Promise.all(folders.map(({ name }) => holdsDrive(join(path, name), drive)))).includes(true);
}
