/*
 * Runs work in real child processes through `fileWorkerFor` and checks what the caller gets when a
 * file stays silent, the work is slow or fails, or the server ends. The tests share one temporary
 * home, and its folders go along with the work as `grounds`. The environment has to be set before
 * the first call, because the processes inherit it. `nextSilence` and `whenLate` tie a test to the
 * moment when a process reaches a silent file.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { ROOT } from '../scripts/project.mjs';
import type * as work from './agent/file-work.ts';
import { fileWorkerFor } from './ask-file-worker.ts';
import { Refused } from './http.ts';
import type * as mcp from './mcp/preparation.ts';

const inFileWorker = fileWorkerFor<typeof work>();

/**
 * On macOS the temporary folder lies behind a symbolic link. Resolved here, the paths in `grounds`
 * are real ones from the start.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), 'ostrel-worker-')));
const [dataDir, programDir, workspace] = ['data', 'program', 'work'].map((name) => join(home, name)) as [
  string,
  string,
  string,
];
const grounds = { home, dataDir, programDir, workspace };
for (const folder of [dataDir, programDir, workspace, join(workspace, 'silent')]) mkdirSync(folder);
for (const name of ['a.txt', 'silent.txt']) writeFileSync(join(workspace, name), name);
// Opening a pipe to read blocks until somebody opens it to write, which nobody here does.
execFileSync('mkfifo', [join(home, 'pipe')]);

// The processes get their environment from this one.
vi.stubEnv('SILENT_PIPE', join(home, 'pipe'));
// Node loads this module before the main one in every process that inherits the variable. As a
// URL, the path has its spaces encoded, so none can split the option in two.
vi.stubEnv('NODE_OPTIONS', `--import=${pathToFileURL(join(ROOT, 'test/bad-drives.mjs'))}`);
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

/** Completes when a process next comes to a file that never answers. */
async function nextSilence() {
  const asked = join(home, 'asked');
  // A file left from an earlier silence would end the wait at once. This runs before the first
  // `await`, so callers have to call `nextSilence` before they start the work, or the new sign
  // could be deleted.
  rmSync(asked, { force: true });
  await expect.poll(() => existsSync(asked)).toBe(true);
}

/** Lets the time for some work pass as soon as it has come to such a file. */
async function whenLate<Result>(work: (longestSilenceMs: number) => Promise<Result>): Promise<Result> {
  // Only the timers of this process are faked. The worker goes on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const waits = nextSilence();
  const result = work(60_000);
  await waits;
  // Passed any earlier, the minute could be over before the process has come to the file.
  vi.advanceTimersByTime(60_000);
  return result;
}

const read = (name: string, terms = {}) => inFileWorker('readText', [join(workspace, name), grounds], terms);

test('files that never answer hold up nothing else, and a stop ends the wait', async () => {
  const page = new AbortController();
  // Six are more than the four threads that Node has for files by default.
  const silent = Array.from({ length: 6 }, () => read('silent.txt', { stopped: page.signal }));
  // Listens to all six at once. Otherwise those that nobody awaits would count as unhandled
  // rejections when the stop comes.
  const ends = Promise.allSettled(silent);
  const late = read('silent.txt', { longestSilenceMs: 1000 });
  await expect(late).rejects.toMatchObject({ code: 'ETIMEDOUT', errno: expect.any(Number) });
  expect(await read('a.txt')).toMatchObject({ content: 'a.txt' });
  page.abort();
  expect((await ends).map((end) => end.status)).toEqual(Array(6).fill('rejected'));
  await expect(silent[0]).rejects.toMatchObject({ body: { code: 'STOPPED' } });
});

test('what can’t be found out in time has an answer of its own', async () => {
  const named = { ...grounds, documents: [], toolServers: [] };
  // `ifSilent` takes the place of the timeout error. Its value differs from `[]`, the answer for a
  // harmless command, so the two can't be confused.
  const judge = (command: string, longestSilenceMs = 30_000) =>
    inFileWorker('judge', [command, named], { longestSilenceMs, ifSilent: ['no answer'] });
  expect(await judge('ls a.txt')).toEqual([]);
  expect(await whenLate((ms) => judge('ls silent/*.png', ms))).toEqual(['no answer']);
});

test('a program is looked for where its whole path leads, before the server itself has to wait for that', async () => {
  const command = join(workspace, 'silent-program');
  const server = {
    ...{ id: '', name: '', url: '', headers: {}, enabled: true },
    command,
    args: [],
    env: {},
    cwd: home,
  };
  // Without `ifSilent`, running out of time rejects.
  const prepare = (longestSilenceMs: number) =>
    fileWorkerFor<typeof mcp>()('prepareProgram', [server, workspace], { longestSilenceMs });
  await expect(whenLate(prepare)).rejects.toMatchObject({ code: 'ETIMEDOUT' });
});

test('a lost drive with the user’s documents holds up no step elsewhere', async () => {
  // The commands name only a.txt, so six silent documents must not cost them their answer. With a
  // wait for those, 'no answer' would come back.
  const documents = Array.from({ length: 6 }, (_, each) => join(workspace, `silent${each}`));
  const named = { ...grounds, documents, toolServers: [] };
  for (const command of ['ls a.txt', 'cat a.txt']) {
    const terms = { longestSilenceMs: 30_000, ifSilent: ['no answer'] };
    expect(await inFileWorker('judge', [command, named], terms)).toEqual([]);
  }
});

test('work may take any time as long as it comes further', async () => {
  const folder = join(workspace, 'large');
  for (let each = 0; each < 10; each++) mkdirSync(join(folder, `slow${each}`), { recursive: true });
  // A process that has started has more of the time.
  await read('a.txt');
  const started = performance.now();
  // The limit counts from the last progress, not from the start: the whole takes over 5 seconds,
  // though only 4 may pass in silence.
  await inFileWorker('remove', [{ path: folder, kind: 'folder' }, grounds], { longestSilenceMs: 4000 });
  expect(performance.now() - started).toBeGreaterThan(5000);
});

test('errors come back as what they are', async () => {
  await expect(read('missing')).rejects.toMatchObject({ code: 'ENOENT', errno: expect.any(Number) });
  // "." leads to the workspace itself, a folder. The refusal crosses between processes as plain
  // data, yet has to arrive as a `Refused` again.
  const refused = await read('.').catch((error: Error) => error);
  expect(refused).toBeInstanceOf(Refused);
  expect(refused).toMatchObject({ status: 409, body: { ok: false, code: 'NOT_A_FILE' } });
});

// SIGKILL can't be handled, so the server gets no chance to end its worker. That one has to notice
// by itself that the connection is gone.
test.for(['SIGTERM', 'SIGKILL'] as const)('after %s, the server leaves none that waits', async (signal) => {
  const file = join(workspace, 'silent.txt');
  const script = `
    import { fileWorkerFor } from '${import.meta.dirname}/ask-file-worker.ts';
    process.on('SIGTERM', () => process.exit());
    setInterval(() => {}, 1000);
    void fileWorkerFor()('readText', ['${file}', ${JSON.stringify(grounds)}]);`;
  const waits = nextSilence();
  const server = spawn(process.execPath, ['--input-type=module', '-e', script]);
  const children = () => spawnSync('pgrep', ['-P', String(server.pid)], { encoding: 'utf8' }).stdout.trim();
  await expect.poll(children).not.toBe('');
  // Read before the kill, since an orphaned process gets another parent and `pgrep` would no
  // longer find it here.
  const worker = Number(children());
  await waits;
  server.kill(signal);
  await expect.poll(() => isRunning(worker)).toBe(false);
});

function isRunning(pid: number): boolean {
  try {
    // Signal 0 only asks whether the process exists, and throws if it doesn't.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

test('works on after the server’s own Node was replaced by a newer one', async () => {
  const { execPath } = process;
  // The folder of the real Node comes first in PATH, so that it can still be found by name once
  // `execPath` leads nowhere.
  vi.stubEnv('PATH', [dirname(execPath), process.env.PATH].join(delimiter));
  process.execPath = join(home, 'removed/node');
  onTestFinished(() => void (process.execPath = execPath));
  // The second one needs a process of its own.
  const both = await Promise.all([read('a.txt'), read('a.txt')]);
  expect(both).toMatchObject([{ content: 'a.txt' }, { content: 'a.txt' }]);
});
