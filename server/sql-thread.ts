import { once } from 'node:events';
import type { SQLInputValue } from 'node:sqlite';
import { Worker } from 'node:worker_threads';

/** How long a thread may take. A backup of several GB on a slow phone needs minutes. */
const LIMIT_MS = 30 * 60_000;

type Sqlite = typeof import('node:sqlite');

/**
 * Runs a function in a thread, on databases that the server doesn't use. Meanwhile, the server answers everybody. The
 * function is sent as a text, since the server is built into one file, so it can use only what it is given.
 */
export async function inThread<Given, Result>(
  work: (given: Given, sqlite: Sqlite) => Result,
  given: Given,
  stopped?: AbortSignal,
): Promise<Result> {
  const code = `
    const { parentPort, workerData } = require('node:worker_threads');
    parentPort.postMessage((${work})(workerData, require('node:sqlite')));`;
  const worker = new Worker(code, { eval: true, workerData: given });
  const signal = AbortSignal.any([AbortSignal.timeout(LIMIT_MS), ...(stopped ? [stopped] : [])]);
  try {
    // The files are only closed when the thread ends.
    const [[result]] = await Promise.all([once(worker, 'message', { signal }), once(worker, 'exit', { signal })]);
    return result;
  } finally {
    await worker.terminate();
  }
}

/** Runs a slow statement in a thread. */
export const runInThread = (file: string, sql: string, ...values: SQLInputValue[]) =>
  inThread(runStatement, { file, sql, values });

function runStatement(
  { file, sql, values }: { file: string; sql: string; values: SQLInputValue[] },
  { DatabaseSync }: Sqlite,
): Record<string, unknown>[] {
  const database = new DatabaseSync(file);
  try {
    return database.prepare(sql).all(...values);
  } finally {
    database.close();
  }
}
