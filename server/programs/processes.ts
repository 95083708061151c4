import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { inSystem32 } from './system.ts';

interface Process {
  pid: number;
  parent: number;
  group: number;
  /** Whether the process has this text in its environment. */
  has(mark: string): boolean;
}

/** How long the system may take to list processes, which everybody waits for, and to end them, which nobody does. */
const LONGEST_LIST_MS = 2000;
const LONGEST_END_MS = 5000;

/**
 * Ends a program and all that it has started, at once. Processes that have left the group, or lost the parent that would
 * lead to them, are found by the mark in their environment. Nothing here waits, so that it also works while this server
 * exits.
 */
export function endProcesses(root: number, mark: string) {
  // From here on, most of the processes do nothing more.
  send('SIGSTOP', -root);
  endMarked(root, mark);
  // Whatever the system says of its processes, none may stay stopped.
  send('SIGKILL', -root);
}

/**
 * Does the same on Windows, where it takes a moment, and then calls `done`. A server that exits has no such moment: without
 * `done`, this returns only at the end.
 */
export function endTree(child: ChildProcess, done?: () => void) {
  const program = inSystem32('taskkill.exe');
  const args = ['/pid', String(child.pid), '/t', '/f'];
  const options = { stdio: 'ignore', windowsHide: true, timeout: LONGEST_END_MS } as const;
  const finish = (status: number | null) => {
    // It may fail, or find that there is no such process any more.
    if (status !== 0) child.kill();
    done?.();
  };
  if (!done) return finish(spawnSync(program, args, options).status);
  spawn(program, args, options)
    .on('error', () => finish(null))
    .on('exit', finish);
}

function endMarked(root: number, mark: string) {
  const ended = new Set<number>();
  const strangers = new Set<number>();
  const isOwn = (each: Process) => {
    if (each.pid === root || each.group === root) return true;
    // Each environment is read only once: that takes longer than all the rest.
    if (!strangers.has(each.pid) && each.has(mark)) return true;
    strangers.add(each.pid);
    return false;
  };
  // While some processes are being ended, others may start more.
  for (;;) {
    const running = runningProcesses().filter(({ pid }) => !ended.has(pid));
    const family = new Set([...ended, ...running.filter(isOwn).map(({ pid }) => pid)]);
    // The loop also reaches the children that it adds. All are found before the first is ended: they would lose their
    // parent.
    for (const parent of family) for (const each of running) if (each.parent === parent) family.add(each.pid);
    const found = running.filter(({ pid }) => family.has(pid));
    if (found.length === 0) return;
    for (const { pid } of found) {
      ended.add(pid);
      send('SIGKILL', pid);
    }
  }
}

export function send(signal: NodeJS.Signals, pid: number) {
  try {
    process.kill(pid, signal);
  } catch {
    // The process has ended by itself, or belongs to another user.
  }
}

function runningProcesses(): Process[] {
  try {
    return process.platform === 'linux' ? fromProc() : fromPs();
  } catch {
    // This server has too many open files.
    return [];
  }
}

function fromProc(): Process[] {
  return readdirSync('/proc').flatMap((name) => {
    const pid = Number(name);
    const stat = pid ? contentOf(`/proc/${pid}/stat`) : '';
    // The program's name, in brackets, may itself contain blanks and brackets.
    const [state, parent, group] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    if (!stat || state === 'Z') return [];
    const has = (mark: string) => contentOf(`/proc/${pid}/environ`).includes(mark);
    return [{ pid, parent: Number(parent), group: Number(group), has }];
  });
}

function contentOf(file: string): string {
  try {
    return readFileSync(file, 'latin1');
  } catch {
    return '';
  }
}

/** The processes on macOS, where each line of `ps` ends with the command and its environment. */
function fromPs(): Process[] {
  const args = ['-axwwE', '-o', 'pid=,ppid=,pgid=,command='];
  // Where much runs, it prints megabytes.
  const options = { encoding: 'latin1', maxBuffer: Infinity, timeout: LONGEST_LIST_MS, killSignal: 'SIGKILL' } as const;
  const lines = spawnSync('/bin/ps', args, options).stdout ?? '';
  return lines.split('\n').flatMap((line) => {
    const [, pid, parent, group] = /^\s*(\d+)\s+(\d+)\s+(\d+)/.exec(line) ?? [];
    return pid
      ? [{ pid: Number(pid), parent: Number(parent), group: Number(group), has: (mark) => line.includes(mark) }]
      : [];
  });
}
