import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';

interface Process {
  pid: number;
  parent: number;
  group: number;
  /** Whether the process has this text in its environment. */
  has(mark: string): boolean;
}

/**
 * Ends a process and all that it has started, at once. Processes that have left the group, or lost the parent that
 * would lead to them, are found by the mark in their environment. Nothing here waits, so that it also works while this
 * server exits.
 */
export function endProcesses(root: number, mark: string) {
  if (process.platform === 'win32') {
    spawnSync('taskkill', ['/pid', String(root), '/t', '/f'], { stdio: 'ignore', windowsHide: true, timeout: 5000 });
    return;
  }
  // From here on, most of the processes do nothing more.
  send('SIGSTOP', -root);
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

function send(signal: NodeJS.Signals, pid: number) {
  try {
    process.kill(pid, signal);
  } catch {
    // The process has ended by itself, or belongs to another user.
  }
}

function runningProcesses(): Process[] {
  return process.platform === 'linux' ? fromProc() : fromPs();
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
  const lines = spawnSync('ps', ['-axwwE', '-o', 'pid=,ppid=,pgid=,command='], { encoding: 'latin1' }).stdout ?? '';
  return lines.split('\n').flatMap((line) => {
    const [, pid, parent, group] = /^\s*(\d+)\s+(\d+)\s+(\d+)/.exec(line) ?? [];
    return pid
      ? [{ pid: Number(pid), parent: Number(parent), group: Number(group), has: (mark) => line.includes(mark) }]
      : [];
  });
}
