import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';

interface Process {
  pid: number;
  parent: number;
  group: number;
  /** Whether its environment holds this text. */
  has(mark: string): boolean;
}

/**
 * Ends a process and all that it has started, at once. Whoever left the group, or lost the parent that would
 * lead to it, is found by the mark in its environment.
 *
 * It waits for nothing, so that it also works while this server exits.
 */
export function endProcesses(root: number, mark: string) {
  if (process.platform === 'win32') {
    spawnSync('taskkill', ['/pid', String(root), '/t', '/f'], { stdio: 'ignore', windowsHide: true, timeout: 5000 });
    return;
  }
  const ended = new Set<number>();
  const belongs = (each: Process) =>
    each.pid === root || each.group === root || ended.has(each.parent) || each.has(mark);
  // While some are being ended, others may start more.
  for (let left = true; left;) {
    const running = runningProcesses().filter(({ pid }) => !ended.has(pid));
    const before = ended.size;
    // All are found before the first is ended: its children would lose their parent.
    for (let size = -1; size < ended.size;) {
      size = ended.size;
      for (const each of running) if (!ended.has(each.pid) && belongs(each)) ended.add(each.pid);
    }
    for (const { pid } of running) if (ended.has(pid)) kill(pid);
    left = ended.size > before;
  }
}

function kill(pid: number) {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended by itself, or belongs to another user.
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

/** macOS: each line ends with the command and its environment. */
function fromPs(): Process[] {
  const lines = spawnSync('ps', ['-axwwE', '-o', 'pid=,ppid=,pgid=,command='], { encoding: 'latin1' }).stdout ?? '';
  return lines.split('\n').flatMap((line) => {
    const [, pid, parent, group] = /^\s*(\d+)\s+(\d+)\s+(\d+)/.exec(line) ?? [];
    return pid
      ? [{ pid: Number(pid), parent: Number(parent), group: Number(group), has: (mark) => line.includes(mark) }]
      : [];
  });
}
