import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { constants } from 'node:os';
import { extname, join } from 'node:path';
import { Refused } from './http.ts';
import { checkPipes } from './programs/family.ts';

/** The process's program. It lies beside this file in the sources as in the build. */
const PROGRAM = join(import.meta.dirname, `file-worker${extname(import.meta.filename)}`);
/** Long enough for a file that comes from a cloud, and for a user whom the system asks whether we may see it. */
const LONGEST_SILENCE_MS = 60_000;
/** How long a process waits for more: one step of the persona often follows another. */
const IDLE_MS = 5 * 60_000;

/** What some systems say themselves of a drive that doesn't answer. */
const SILENT = 'ETIMEDOUT';

/** How a piece of work has ended. */
export interface Answer {
  isDone: true;
  /** Whether the process would have fewer threads or less memory for the next one. */
  isSpent: boolean;
  value?: unknown;
  /** What was thrown, with its code and all that it carries. */
  error?: { isRefusal: boolean; message: string; stack: string | undefined };
}

interface Terms<Result> {
  /** Ends the work at once, wherever it is. */
  stopped?: AbortSignal;
  /** How long the work may come no further. As long as it does, it may take any time. */
  longestSilenceMs?: number;
  /** What counts if it comes no further. Without this, it has failed. */
  ifSilent?: Result;
  /** Set where nobody is likely to need the process again soon. */
  isLast?: true;
}

/** Functions that take and give plain data, by their names. */
export type Work = Record<string, (...args: never[]) => unknown>;

/** All processes that run: one that waits for a file wouldn't notice the server's end. */
const running = new Set<ChildProcess>();
process.on('exit', () => running.forEach(end));

let idle: ChildProcess | undefined;
let idleEnd: NodeJS.Timeout | undefined;

/**
 * Does work on the user's files in a process of its own. A file in a cloud or on a lost drive may never answer. Whoever
 * waits for it can't be woken, and would hold one of the few threads that the whole server has; but a process can be
 * ended. `Owner` is the module from which `file-worker.ts` takes the work. Rejects with the work's own error, and with
 * `ETIMEDOUT` if it comes no further.
 */
export const fileWorkerFor =
  <Owner extends Work>() =>
  <Name extends string & keyof Owner>(
    name: Name,
    args: Parameters<Owner[Name]>,
    terms: Terms<Awaited<ReturnType<Owner[Name]>>> = {},
  ) =>
    inFileWorker({ name, args }, terms) as Promise<Awaited<ReturnType<Owner[Name]>>>;

async function inFileWorker(
  work: { name: string; args: unknown[] },
  { stopped, longestSilenceMs = LONGEST_SILENCE_MS, ifSilent, isLast }: Terms<unknown>,
): Promise<unknown> {
  if (stopped?.aborted) throw hasStopped();
  const isNew = idle === undefined;
  const worker = idle ?? startWorker();
  idle = undefined;
  let answer: Answer;
  try {
    answer = await answerOf(worker, work, longestSilenceMs, stopped);
  } catch (error) {
    end(worker);
    if (ifSilent !== undefined && (error as NodeJS.ErrnoException).code === SILENT) return ifSilent;
    throw error;
  }
  if (idle || answer.isSpent || (isNew && isLast)) end(worker);
  else waitForMore(worker);
  if (answer.error) throw unpacked(answer.error);
  return answer.value;
}

function answerOf(worker: ChildProcess, work: object, longestSilenceMs: number, stopped?: AbortSignal) {
  worker.send(work);
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();
  const silence = setTimeout(() => reject(noAnswer()), longestSilenceMs);
  // Whatever else it sends is a sign of life.
  const read = (message: Partial<Answer>) => (message.isDone ? resolve(message as Answer) : silence.refresh());
  const fail = () => reject(new Error('The process that works on files has ended'));
  const stop = () => reject(hasStopped());
  worker.on('message', read).on('error', reject).on('exit', fail);
  stopped?.addEventListener('abort', stop);
  return promise.finally(() => {
    clearTimeout(silence);
    worker.off('message', read).off('error', reject).off('exit', fail);
    stopped?.removeEventListener('abort', stop);
  });
}

function startWorker(): ChildProcess {
  // While the server runs, Homebrew and others may put a new Node in the place of its own.
  const node = existsSync(process.execPath) ? process.execPath : 'node';
  const started = spawn(node, [PROGRAM], {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    serialization: 'advanced',
    windowsHide: true,
    // One for each folder that may not answer.
    env: { ...process.env, UV_THREADPOOL_SIZE: '32' },
  });
  const worker = checkPipes(started);
  running.add(worker);
  worker.on('error', () => {});
  worker.on('exit', () => {
    running.delete(worker);
    if (worker === idle) idle = undefined;
  });
  // The server may end without it.
  worker.unref();
  worker.channel?.unref();
  return worker;
}

function waitForMore(worker: ChildProcess) {
  idle = worker;
  clearTimeout(idleEnd);
  idleEnd = setTimeout(() => idle && end(idle), IDLE_MS).unref();
}

/** Ends a process. One that the system keeps waiting may go much later, which nobody waits for. */
function end(worker: ChildProcess) {
  if (worker === idle) idle = undefined;
  worker.kill('SIGKILL');
}

function unpacked({ isRefusal, ...error }: NonNullable<Answer['error']>): Error {
  const { status, body, message } = error as unknown as Refused;
  return Object.assign(isRefusal ? new Refused(status, body.code, message) : new Error(message), error);
}

const hasStopped = () => new Refused(409, 'STOPPED', '已停止。');

const noAnswer = () => Object.assign(new Error('No answer'), { code: SILENT, errno: -constants.errno.ETIMEDOUT });
