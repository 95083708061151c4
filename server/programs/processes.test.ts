/*
 * Runs the macOS way of ending a family on whatever system the test is on, with a shell command in
 * the place of `ps`. Real processes are started, then ended while the platform reads as `darwin`,
 * and must all be gone even if the list is of no use.
 */
import { spawn, type spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { expect, test, vi } from 'vitest';
import { processesWith, SETSID } from '../../test/processes.ts';
import { startFamily } from './family.ts';

/** What runs in the place of `ps`. */
let ps = '';

vi.mock('node:child_process', async (importOriginal) => {
  const real = await importOriginal<{ spawnSync: typeof spawnSync }>();
  return {
    ...real,
    spawnSync: (program: string, args: string[], options: object) =>
      program === '/bin/ps' ? real.spawnSync('/bin/sh', ['-c', ps], options) : real.spawnSync(program, args, options),
  };
});

const LIST = `ps ${process.platform === 'linux' ? 'axeww' : '-axwwE'} -o pid=,ppid=,pgid=,command=`;

// The first case prints about 3 MB before the list, beyond the default buffer of `spawnSync`. In
// the last, `exec` lets the time-out hit `sleep` itself.
test.for([
  ['prints megabytes', `yes "$(printf %1000d 0)" | head -n 3000; ${LIST}`, true],
  ['fails', 'exit 1', false],
  ['never ends', 'exec sleep 30', false],
] as const)('a program on a Mac ends, also when `ps` %s', async ([, command, findsAll]) => {
  ps = command;
  const time = `9${process.pid}`;
  const { child, end } = startFamily((mark) =>
    spawn('/bin/sh', ['-c', `${findsAll ? SETSID : ''} sleep ${time} & sleep ${time} & wait`], {
      env: { ...process.env, ...mark },
      detached: true,
      stdio: 'ignore',
    }),
  );
  const ended = once(child, 'exit');
  await expect.poll(() => processesWith(`sleep ${time}`).length).toBeGreaterThan(2);
  // `end` does its work before it returns, so the pretence can stop right after it.
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  end();
  platform.mockRestore();
  expect((await ended)[1]).toBe('SIGKILL');
  await expect.poll(() => processesWith(`sleep ${time}`)).toEqual([]);
});
