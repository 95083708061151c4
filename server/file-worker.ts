/**
 * The process in which the server works on the user's files. `ask-file-worker.ts` starts it, and gives it one piece of work at
 * a time.
 */
import * as agent from './agent/file-work.ts';
import { progress } from './agent/files/progress.ts';
import type { Answer, Work } from './ask-file-worker.ts';
import * as browser from './browser/executable.ts';
import * as downloads from './browser/save-download.ts';
import { Refused } from './http.ts';
import * as mcp from './mcp/preparation.ts';

const WORK: Work = { ...agent, ...browser, ...downloads, ...mcp };
const SIGN_OF_LIFE_MS = 1000;

process.on('message', async ({ name, args }: { name: string; args: never[] }) => {
  let told = progress.steps;
  const signs = setInterval(() => {
    if (told !== progress.steps) tell({ isDone: false });
    told = progress.steps;
  }, SIGN_OF_LIFE_MS);
  const answer = await answerOf(() => WORK[name]!(...args));
  clearInterval(signs);
  tell({ ...answer, isSpent: progress.isSpent } satisfies Answer);
});

/** The server may have ended meanwhile. Then nobody needs to hear that. */
const tell = (message: object) => process.send!(message, undefined, undefined, () => {});

async function answerOf(work: () => unknown): Promise<Omit<Answer, 'isSpent'>> {
  try {
    return { isDone: true, value: await work() };
  } catch (error) {
    const { message, stack } = error as Error;
    return { isDone: true, error: { ...(error as Error), isRefusal: error instanceof Refused, message, stack } };
  }
}

// Node's own end would wait for threads that wait for a file.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));
// A terminal sends these to all processes in it. The server still has work for this one until it has closed.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});
