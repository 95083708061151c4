import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/** The length from which a browser calls a task long. */
export const LONG_TASK_MS = 50;

/** Repeats a measurement and gives the middle result, which one slow run doesn't move. */
export async function median(runs: number, measure: () => number | Promise<number>): Promise<number> {
  const results: number[] = [];
  for (let i = 0; i < runs; i++) results.push(await measure());
  return middle(results);
}

export function middle(results: readonly number[]): number {
  return results.toSorted((a, b) => a - b)[Math.floor(results.length / 2)] as number;
}

/** The resident memory of a process, in MB. */
export const memoryOf = (pid: number) => Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)])) / 1000;

/** The number of bytes that these processes have written to the disk. Only Linux tells it. */
export function writtenBytes(...pids: number[]): number {
  try {
    const counts = pids.map((pid) => /^write_bytes: (\d+)/m.exec(readFileSync(`/proc/${pid}/io`, 'utf8'))?.[1]);
    return counts.reduce((sum, count) => sum + Number(count), 0);
  } catch {
    return 0;
  }
}

/** One line of the report: ours beside the yardstick from the same run. */
export interface Row {
  what: string;
  unit: string;
  ours: number;
  yardstick: number;
}

/** The rows of one measurement, each as soon as it is measured. */
export type Rows = AsyncGenerator<Row>;

export const printHead = (name: string) =>
  console.log(`\n${['ours', 'yardstick', 'ratio'].map(column).join('')}   ${name}`);

export function printRow({ what, unit, ours, yardstick }: Row) {
  const figures = [`${shown(ours)} ${unit}`, `${shown(yardstick)} ${unit}`, (ours / yardstick).toFixed(2)];
  console.log(`${figures.map(column).join('')}   ${what}`);
}

const column = (text: string) => text.trim().padStart(12);
const shown = (value: number) => (value >= 100 ? value.toFixed(0) : value.toFixed(1));
