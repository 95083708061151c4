import { spawnSync } from 'node:child_process';
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { runCommand } from './run.ts';

const never = new AbortController().signal;

test('when the time is up, the command ends with what it has printed', async () => {
  const { ok, text } = await runCommand('echo begun; setsid sleep 99 & yes >/dev/null', tmpdir(), never, 500);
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
  const script = `
    import { spawnSync } from 'node:child_process';
    import { runCommand } from '${import.meta.dirname}/run.ts';
    void runCommand('(setsid sleep ${mark} &); sleep ${mark}', '/tmp', new AbortController().signal);
    setTimeout(() => process.exit(spawnSync('pgrep', ['-f', 'sleep ${mark}$']).status), 300);`;
  expect(spawnSync(process.execPath, ['--input-type=module', '-e', script]).status).toBe(0);
  expect(spawnSync('pgrep', ['-f', `sleep ${mark}`]).status).toBe(1);
});
