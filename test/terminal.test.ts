/*
 * Runs the start command below a real shell and checks how the server copes when its output isn't
 * read, its terminal goes away or its parent is killed. `started` gives each test free ports, a
 * data folder and a process group, and waits until the server answers. Tests then signal the shell
 * or its group and watch over HTTP and in the data folder what becomes of the server.
 */
import { spawn } from 'node:child_process';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { ROUTES } from '../common/protocol/routes.ts';
import { freePort } from './server-process.ts';

/**
 * The double quotes allow for spaces in the path of Node, and the single ones hand the script to
 * it untouched by the shell.
 */
const SERVE = `"${process.execPath}" --input-type=module -e 'import { serve } from "./scripts/run.mjs"; serve();'`;

/** What `npm start` runs, without a terminal, below a shell like that of npm. Nobody reads what it prints. */
async function started(command: string) {
  const [port, httpsPort] = [await freePort(), await freePort()];
  const dataDir = await mkdtemp(join(tmpdir(), 'ostrel-terminal-'));
  // `detached` makes the shell the leader of a new process group, so that a signal to its negative
  // pid reaches the group and not the test runner.
  const shell = spawn('/bin/sh', ['-c', command], {
    cwd: join(import.meta.dirname, '..'),
    env: {
      ...process.env,
      npm_lifecycle_event: 'start',
      OSTREL_PORT: String(port),
      OSTREL_HTTPS_PORT: String(httpsPort),
      OSTREL_DATA_DIR: dataDir,
    },
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: true,
  });
  const answers = (path: string, init?: RequestInit) =>
    fetch(`http://127.0.0.1:${port}${path}`, { ...init, signal: AbortSignal.timeout(10_000) }).then(
      (reply) => reply.ok,
      () => false,
    );
  // Registered before the first wait, so a server that never answers is tidied up too. `isUp` is
  // declared further down, but is read only when the test is over.
  onTestFinished(async () => {
    // The group is signalled only while the server answers, since `process.kill` throws when no
    // such group is left.
    if (await isUp()) process.kill(-shell.pid!, 'SIGKILL');
    await expect.poll(isUp).toBe(false);
    await rm(dataDir, { recursive: true, force: true });
  });
  const isUp = () => answers(ROUTES.serverInfo);
  await expect.poll(isUp).toBe(true);
  return {
    shell,
    isUp,
    /** Whether the server takes lines into its log. */
    logs(count: number, text: string) {
      const items = Array.from({ length: count }, () => ({ level: 'warn', text, page: '' }));
      const headers = { 'content-type': 'application/json' };
      return answers(ROUTES.clientLog, { method: 'POST', headers, body: JSON.stringify({ items }) });
    },
    /** SQLite removes this file when the database is closed. */
    isClosed: async () => !(await readdir(dataDir)).includes('ostrel.sqlite-wal'),
  };
}

test('a terminal that stands still holds up nobody, and then tells what is missing', async () => {
  const server = await started(`exec ${SERVE}`);
  // Five times 500 entries of 1900 characters are 4,750,000 characters, far more than a pipe holds
  // unread. Each request must still be answered.
  for (let i = 0; i < 5; i++) expect(await server.logs(500, 'x'.repeat(1900))).toBe(true);
  let printed = '';
  // Only this listener sets the stream flowing; until now nothing was taken from the pipe.
  server.shell.stdout.on('data', (chunk) => (printed += chunk));
  await expect.poll(() => printed).toMatch(/有 \d+ 条没有显示/);
  await server.logs(1, 'the last line');
  await expect.poll(() => printed).toContain('the last line');
});

test('without a terminal, the server outlives the one where it was started, and all who read what it prints', async () => {
  // With a command behind it, the shell stays as the parent of the server command; `exec` would
  // put that command in its place.
  const server = await started(`${SERVE}; true`);
  server.shell.stdout.destroy();
  process.kill(-server.shell.pid!, 'SIGHUP');
  // So long it takes to notice that the shell has ended.
  await wait(1500);
  // These entries are logged when nobody can read the output any more, and the server must still
  // answer after each.
  for (let i = 0; i < 3; i++) expect(await server.logs(1, 'unread')).toBe(true);
});

// With `exec` the signal hits the started Node process itself, without it only the shell. A
// process can't react to SIGKILL, so in the first case another one has to close the data.
test.for([
  ['`npm start` is killed', `exec ${SERVE}`, 'SIGKILL'],
  ['only the shell of npm ends', `${SERVE}; true`, 'SIGTERM'],
] as const)('the server closes its data when %s', async ([, command, signal]) => {
  const server = await started(command);
  // The file must be there first, or its absence at the end would prove nothing.
  expect(await server.isClosed()).toBe(false);
  server.shell.kill(signal);
  await expect.poll(server.isUp).toBe(false);
  await expect.poll(server.isClosed).toBe(true);
});
