import { spawnSync } from 'node:child_process';
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { ROOT } from '../../../scripts/setup.mjs';
import { processesWith, SETSID } from '../../../test/processes.ts';
import { runCommand } from './run.ts';

const never = new AbortController().signal;

test('when the time is up, the command ends with what it has printed', async () => {
  const { ok, text } = await runCommand('echo begun; sleep 99 & yes >/dev/null', tmpdir(), never, 500);
  expect({ ok, text }).toEqual({ ok: false, text: 'begun\n（命令没有成功：超过 0.5 秒还没有结束，已经停止）' });
});

test('endless output takes little memory and leaves the server time for others', async () => {
  const before = process.memoryUsage().rss;
  let turns = 0;
  const timer = setInterval(() => turns++, 10);
  const { text } = await runCommand('yes', tmpdir(), never, 2000);
  clearInterval(timer);
  expect(text.length).toBeLessThan(20_000);
  expect((process.memoryUsage().rss - before) / 1024 / 1024).toBeLessThan(100);
  expect(turns).toBeGreaterThan(20);
});

test('commands end with the server', () => {
  const mark = `7${process.pid}`;
  const command = `(${SETSID} sleep ${mark} &); sleep ${mark}`;
  const script = `
    import { processesWith } from '${ROOT}/test/processes.ts';
    import { runCommand } from '${import.meta.dirname}/run.ts';
    void runCommand('${command}', '${tmpdir()}', new AbortController().signal);
    setInterval(() => processesWith('sleep ${mark}').length >= 3 && process.exit(7), 10);`;
  expect(spawnSync(process.execPath, ['--input-type=module', '-e', script]).status).toBe(7);
  expect(processesWith(`sleep ${mark}`)).toEqual([]);
});
