import { once } from 'node:events';
import type { SQLInputValue } from 'node:sqlite';
import { Worker } from 'node:worker_threads';

/** The thread's code, as a text since the server is built into one file. */
const WORK = `
  const { parentPort, workerData: { file, sql, values } } = require('node:worker_threads');
  const database = new (require('node:sqlite').DatabaseSync)(file);
  parentPort.postMessage(database.prepare(sql).all(...values));
  database.close();`;

/**
 * Runs a slow statement in a thread, on a database that the server doesn't use. Meanwhile, the server answers
 * everybody.
 */
export async function runInThread(file: string, sql: string, ...values: SQLInputValue[]) {
  const worker = new Worker(WORK, { eval: true, workerData: { file, sql, values } });
  // The file is only closed when the thread ends.
  const [[rows]] = await Promise.all([once(worker, 'message'), once(worker, 'exit')]);
  return rows as Record<string, unknown>[];
}
