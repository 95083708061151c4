/** What the file worker does for the persona. All of this takes and gives plain data. */
import type { AgentSystem } from '../../common/protocol/agent.ts';
import { describeSystem } from './commands/system.ts';
import { Paths } from './commands/verdict/paths.ts';
import { Secrets } from './commands/verdict/secrets.ts';
import { dangersOf } from './commands/verdict/verdict.ts';
import { findForWriting as findText, type Target } from './files/change.ts';
import { soon } from './files/progress.ts';
import type { Grounds } from './files/reach.ts';
import { readText as readPlain } from './files/read.ts';
import { identityOf } from './files/real-paths.ts';
import { freePlace, type NamedFolders, realFolders } from './free-places.ts';

export { filesInGbk } from './commands/gbk-files.ts';
export { namesWithOddBlanks } from './commands/named-paths.ts';
export { findForDeletion, remove, writeText } from './files/change.ts';
export { openWorkspace } from './files/reach.ts';
export { listFolder } from './files/read.ts';

export const readText = (path: string, grounds: Grounds) => readPlain(path, grounds, secretsFor(grounds));

export const findForWriting = (path: string, grounds: Grounds) => findText(path, grounds, secretsFor(grounds));

/** Tells whether a file may hold keys or passwords. */
function secretsFor(grounds: Grounds): (path: string) => boolean {
  const secrets = new Secrets(grounds.home, new Paths({ platform: process.platform, ...grounds }));
  return (path) => secrets.has(path);
}

/** Where a file to write lies; see `freePlace`. */
export const placeOf = async ({ path }: Target, named: NamedFolders): Promise<ReturnType<typeof freePlace>> =>
  freePlace(path, 'file', await realFolders(named));

/** Why a command is dangerous; see `dangersOf`. */
export const judge = async (command: string, named: NamedFolders, tree?: string): Promise<string[]> =>
  dangersOf(command, await realFolders(named), tree);

/** Tells which of these folders are there, and which system this is. */
export async function surveyComputer(paths: string[]): Promise<{ areThere: boolean[]; system?: AgentSystem }> {
  const found = Promise.all(paths.map((path) => soon(identityOf(path), '')));
  const system = await describeSystem();
  return { areThere: (await found).map((identity) => identity !== null), system };
}
