import { spawn, spawnSync } from 'node:child_process';
import { tmpdir } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { ROOT } from '../../../scripts/project.mjs';
import { processesWith, SETSID } from '../../../test/processes.ts';
import { runCommand } from './run.ts';

const never = new AbortController().signal;

test('when the time is up, the command ends with what it has printed', async () => {
  const { ok, text } = await runCommand('echo begun; sleep 99 & yes >/dev/null', tmpdir(), never, 500);
  const how = '超过 0.5 秒还没有结束，已经停止。要更久，就放到后台运行';
  expect({ ok, text }).toEqual({ ok: false, text: `begun\n（命令没有成功：${how}）` });
});

test('what a command has printed is there, however busy the server was meanwhile', async () => {
  const stall = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
  const command = runCommand('sleep 0.2; echo done', tmpdir(), never);
  // The server hears of both ends at once, before it has read the command's output, and has no time for that then.
  const other = spawn('echo');
  other.stdout.on('data', () => stall(500));
  other.on('exit', () => stall(300));
  stall(100);
  expect(await command).toEqual({ ok: true, text: 'done\n' });
});

test('a search that finds nothing is an answer', async () => {
  expect(await runCommand('echo a | grep b', tmpdir(), never)).toEqual({ ok: true, text: '（没有找到）' });
  expect((await runCommand('command -v no-such-program', tmpdir(), never)).text).toBe('（没有找到）');
  expect((await runCommand('echo a | grep -Z', tmpdir(), never)).ok).toBe(false);
});

test('that files differ is an answer', async () => {
  const outcome = (command: string) => runCommand(command, tmpdir(), never);
  expect(await outcome('echo a | diff - /dev/null')).toEqual({ ok: true, text: '1d0\n< a\n' });
  expect((await outcome('diff /no-such-file /dev/null')).ok).toBe(false);
  expect((await outcome('diff /dev/null /dev/null; ls /no-such-file | grep a; (exit 1)')).ok).toBe(false);
});

test('a command that only goes to a folder hears that the next one begins anew', async () => {
  expect((await runCommand('cd /', tmpdir(), never)).text).toContain('又从工作区开始');
  expect((await runCommand('cd / && pwd', tmpdir(), never)).text).toBe('/\n');
});

test('output may be written to by name', async () => {
  const { ok, text } = await runCommand('echo a > /dev/stderr; echo b | tee /dev/stdout; exit 3', tmpdir(), never);
  expect({ ok, text }).toEqual({ ok: false, text: 'a\nb\nb\n（命令没有成功：退出码 3）' });
});

test('endless output takes little memory and leaves the server time for others', async () => {
  const before = process.memoryUsage().rss;
  let turns = 0;
  const timer = setInterval(() => turns++, 10);
  const { text } = await runCommand('yes', tmpdir(), never, 1000);
  clearInterval(timer);
  expect(text.length).toBeLessThan(20_000);
  expect((process.memoryUsage().rss - before) / 1024 / 1024).toBeLessThan(300);
  expect(turns).toBeGreaterThan(10);
});

test('a program that prints without end in the background runs on, and costs the server next to nothing', async () => {
  const program = `yes 6${process.pid}`;
  expect((await runCommand(`${program} &`, tmpdir(), never)).ok).toBe(true);
  const before = process.cpuUsage();
  await wait(1000);
  const { user, system } = process.cpuUsage(before);
  expect((user + system) / 1000).toBeLessThan(300);
  const [pid] = processesWith(program);
  process.kill(pid!, 'SIGKILL');
});

test('with too many open files, a command fails and the server runs on', () => {
  const script = `
    import { closeSync, openSync } from 'node:fs';
    import { runCommand } from '${import.meta.dirname}/run.ts';
    const run = () => runCommand('echo done', '/', AbortSignal.timeout(5000)).catch(({ code }) => ({ text: code }));
    const files = [];
    try { for (;;) files.push(openSync('/')); } catch {}
    const first = await run();
    files.forEach(closeSync);
    console.log(first.text, (await run()).text);
    process.exit();`;
  const args = ['-c', 'ulimit -n 100 && exec "$0" --input-type=module -e "$1"', process.execPath, script];
  expect(spawnSync('/bin/sh', args, { encoding: 'utf8' }).stdout).toBe('EMFILE done\n\n');
});

test("a command that even the system can't end holds up no other", async () => {
  const kill = vi.spyOn(process, 'kill').mockReturnValue(true);
  const { text } = await runCommand('exec sleep 5', tmpdir(), never, 100);
  kill.mockRestore();
  expect(text).toContain('已经停止');
});

test.for([
  ['exits', 'process.exit(7)', `(${SETSID} sleep N &); sleep N`],
  // After that, only what has stayed in the command's group is found.
  ['is killed', "process.kill(process.pid, 'SIGKILL')", 'sleep N & sleep N'],
])('commands end when the server %s', async ([, end, command]) => {
  const mark = `7${process.pid}`;
  const script = `
    import { processesWith } from '${ROOT}/test/processes.ts';
    import { runCommand } from '${import.meta.dirname}/run.ts';
    void runCommand('${command!.replaceAll('N', mark)}', '${tmpdir()}', new AbortController().signal);
    setInterval(() => processesWith('sleep ${mark}').length >= 3 && ${end}, 10);`;
  const { status, signal } = spawnSync(process.execPath, ['--input-type=module', '-e', script]);
  expect(status ?? signal).toBe(end!.includes('exit') ? 7 : 'SIGKILL');
  await expect.poll(() => processesWith(`sleep ${mark}`)).toEqual([]);
});
