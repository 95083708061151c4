/**
 * The process in which the server works on the user's files. `call.ts` starts it, and gives it one piece of work at a time.
 */
import type { AgentSystem } from '../../common/protocol/agent.ts';
import { describeSystem } from '../agent/commands/system.ts';
import { dangersOf } from '../agent/commands/verdict/verdict.ts';
import { findForDeletion, findForWriting, remove, writeText } from '../agent/files/change.ts';
import { progress, soon } from '../agent/files/progress.ts';
import { openWorkspace } from '../agent/files/reach.ts';
import { listFolder, readText } from '../agent/files/read.ts';
import { identityOf } from '../agent/files/real-paths.ts';
import { freePlace, type NamedFolders, realFolders } from '../agent/free-places.ts';
import { findBrowser } from '../browser/executable.ts';
import { Refused } from '../http.ts';
import { prepareProgram } from '../mcp/preparation.ts';

/** What it can do. All of this takes and gives plain data. */
const WORK = {
  listFolder,
  readText,
  findForWriting,
  writeText,
  findForDeletion,
  remove,
  openWorkspace,
  findBrowser,
  prepareProgram,
  surveyComputer,
  isFreeFile: async (path: string, named: NamedFolders) => freePlace(path, 'file', await realFolders(named)) !== null,
  judge: async (command: string, named: NamedFolders, tree?: string) =>
    dangersOf(command, await realFolders(named), tree),
};
export type Work = typeof WORK;

/** Tells which of these folders are there, and which system this is. */
async function surveyComputer(paths: string[]): Promise<{ areThere: boolean[]; system?: AgentSystem }> {
  const found = Promise.all(paths.map((path) => soon(identityOf(path), '')));
  const system = await describeSystem();
  return { areThere: (await found).map((identity) => identity !== null), system };
}

/** How a piece of work has ended. */
export interface Answer {
  isDone: true;
  /** Whether the process would have fewer threads for the next one. */
  isStuck: boolean;
  value?: unknown;
  /** What was thrown, with its code and all that it carries. */
  error?: { isRefusal: boolean; message: string; stack: string | undefined };
}

const SIGN_OF_LIFE_MS = 1000;

process.on('message', async ({ name, args }: { name: keyof Work; args: unknown[] }) => {
  let told = progress.steps;
  const signs = setInterval(() => {
    if (told !== progress.steps) process.send!({ isDone: false });
    told = progress.steps;
  }, SIGN_OF_LIFE_MS);
  const answer = await answerOf(WORK[name] as (...args: unknown[]) => unknown, args);
  clearInterval(signs);
  process.send!({ ...answer, isStuck: progress.isStuck } satisfies Answer);
});

async function answerOf(work: (...args: unknown[]) => unknown, args: unknown[]): Promise<Omit<Answer, 'isStuck'>> {
  try {
    return { isDone: true, value: await work(...args) };
  } catch (error) {
    const { message, stack } = error as Error;
    return { isDone: true, error: { ...(error as Error), isRefusal: error instanceof Refused, message, stack } };
  }
}

// Node's own end would wait for threads that wait for a file.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));
// These reach everything in a terminal. The server ends this process once it has closed.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});
