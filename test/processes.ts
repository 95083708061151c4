import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';

/** The running processes with this text on their command line. */
export function processesWith(text: string): number[] {
  if (process.platform !== 'linux') {
    return spawnSync('pgrep', ['-f', text], { encoding: 'utf8' }).stdout.split('\n').filter(Boolean).map(Number);
  }
  return readdirSync('/proc')
    .filter((pid) => {
      try {
        return Number(pid) && readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').includes(text);
      } catch {
        return false;
      }
    })
    .map(Number);
}

/** Starts a program in a session of its own, where the system has a command for that. */
export const SETSID = process.platform === 'linux' ? 'setsid' : '';
