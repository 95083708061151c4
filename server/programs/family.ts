import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Socket } from 'node:net';
import { constants } from 'node:os';
import { endProcesses, endTree, send } from './processes.ts';

/** A program with all that it has started. */
export interface Family {
  child: ChildProcess;
  /** Asks the program and what it has started to end, which Windows has no way to do. */
  askToEnd(): void;
  /** Ends the program and all that it has started, at once. */
  end(): void;
  /** Lets go of a program that has ended by itself: what it has left in the background may run on. */
  release(): void;
}

/**
 * How long to wait for a program's end after `end`. One that waits for a drive that doesn't answer can't be ended, and
 * shouldn't keep others waiting, or this server from closing.
 */
export const LAST_BREATH_MS = 2000;

/** Functions that end what still runs when the server exits, however that comes about. */
const running = new Set<() => void>();
let isExiting = false;
process.on('exit', () => {
  isExiting = true;
  running.forEach((end) => end());
});

/** Throws if too many files are open: Node then returns a program without pipes, and only later says that it didn't start. */
export function checkPipes(child: ChildProcess): ChildProcess {
  if (child.stdio) return child;
  child.on('error', () => {});
  throw Object.assign(new Error('Too many open files'), { code: 'EMFILE', errno: -constants.errno.EMFILE });
}

/** Starts a program, in a group of its own where the system has such, with `mark` in its environment. */
export function startFamily(start: (mark: NodeJS.ProcessEnv) => ChildProcess): Family {
  const id = randomUUID();
  const child = checkPipes(start({ PROGRAM_ID: id }));
  const root = child.pid;
  // There is no such program, as the child's `error` event says.
  if (root === undefined) return { child, askToEnd() {}, end() {}, release() {} };

  const dismiss = watchOver(root);
  const release = () => {
    if (running.delete(end)) dismiss();
  };
  const end = () => {
    // Once the program has ended, another process may have its number.
    if (!running.has(end)) return;
    if (process.platform === 'win32') return endTree(child, isExiting ? undefined : release);
    endProcesses(root, id);
    release();
  };
  const askToEnd = () => {
    if (running.has(end) && process.platform !== 'win32') send('SIGTERM', -root);
  };
  running.add(end);
  return { child, askToEnd, end, release };
}

/**
 * Starts a watcher that ends the program if this server is killed, when nobody else could. The watcher finds its input
 * closed without a word, and ends the program's group of processes, which Windows doesn't have. Returns what dismisses
 * the watcher.
 */
function watchOver(group: number): () => void {
  if (process.platform === 'win32') return () => {};
  const watcher = spawn('/bin/sh', ['-c', 'read -r dismissed || kill -9 -"$1"', 'sh', String(group)], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  // Without a watcher, the program still runs.
  watcher.on('error', () => {});
  if (!watcher.stdin) return () => {};
  watcher.stdin.on('error', () => {});
  // The server may end without it, which is what it watches for.
  watcher.unref();
  (watcher.stdin as Socket).unref();
  return () => watcher.stdin.end('dismissed\n');
}
