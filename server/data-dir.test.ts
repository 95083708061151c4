/*
 * Starts the whole server on data directories that the system refuses or treats oddly, and checks
 * that it either runs or rejects with advice for the user. The trouble is simulated: `answer`
 * swaps functions of `node:fs` for ones that mostly end in `fail`, and spies change the user's
 * number. Each test has its own `home`, and what it has swapped is put back when it finishes,
 * since the module is shared by all tests here.
 */
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ROUTES } from '../common/protocol/routes.ts';
import { startServer } from './app.ts';
import { readConfig } from './config.ts';

let home: string;
beforeEach(async () => void (home = await mkdtemp(join(tmpdir(), 'ostrel-data-dir-'))));
afterEach(() => rm(home, { recursive: true }));

/**
 * The apostrophe in the default folder's name puts the quoting of the `sudo chown` command to the
 * test. With port 0 the system picks a free port, for HTTPS too.
 */
const start = (dataDir = join(home, "it's")) =>
  startServer({
    ...readConfig({ OSTREL_DATA_DIR: dataDir, OSTREL_LOG_LEVEL: 'CRITICAL', OSTREL_PORT: '0' }),
    workspace: join(home, 'workspace'),
  });

/** Has functions of `node:fs` answer as they do on another disk or system. */
function answer(answers: Partial<typeof fs> | Partial<typeof fs.promises>, of: object = fs) {
  const own = { ...of };
  const change = (functions: object) => {
    Object.assign(of, functions);
    // Without this, code that imports the functions by name would go on calling the real ones.
    syncBuiltinESMExports();
  };
  change(answers);
  onTestFinished(() => change(Object.fromEntries(Object.entries(own).filter(([name]) => name in answers))));
}

function fail(code: string): never {
  throw Object.assign(new Error(`${code}: no`), { code, syscall: 'open' });
}

/**
 * Taken before anything is swapped, so that the functions given to `answer` reach the real ones
 * and don't call themselves.
 */
const { openSync, writeFileSync } = fs;
const isThere = (file: unknown) => typeof file === 'string' && fs.existsSync(file);

test.each<[string, () => void]>([
  [
    'that Explorer has hidden, with all files in it',
    () =>
      answer({
        // Only emptying a file that exists fails. Opening it with other flags or making a new one
        // goes through.
        openSync: (path, flags, mode) =>
          isThere(path) && (flags === 'w' || Number(flags) & fs.constants.O_TRUNC)
            ? fail('EPERM')
            : openSync(path, flags, mode),
        writeFileSync: (file, ...rest) => (isThere(file) ? fail('EPERM') : writeFileSync(file, ...rest)),
      }),
  ],
  ['on a disk that knows no permissions', () => answer({ chmodSync: () => fail('EPERM') })],
  ['on a RAM disk', () => answer({ realpath: async () => fail('EISDIR') }, fs.promises)],
])('the server also starts with a data directory %s', async (_, prepare) => {
  // The first start fills the directory undisturbed, so the second one meets existing files under
  // the changed conditions.
  await (await start()).close();
  prepare();
  const server = await start();
  onTestFinished(() => server.close());
  expect(await (await fetch(server.url + ROUTES.agentList)).json()).toMatchObject({ ok: true, entries: [] });
});

test('what sudo has left to root can be taken back with the command that the user reads', async () => {
  await (await start()).close();
  // The command names the workspace only if it exists, has another owner and lies below the home
  // folder, hence also the stubbed `HOME`.
  await mkdir(join(home, 'workspace'));
  answer({ accessSync: () => fail('EACCES') });
  vi.stubEnv('HOME', home);
  vi.spyOn(process, 'getuid').mockReturnValue(12345);
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
  });
  const { message } = await start().catch((error) => error);
  const [, paths] = /^ {2}sudo chown -R \d+ (.*)$/m.exec(message)!;
  const real = await realpath(home);
  // A real shell takes the paths apart, and `printf` puts each on its own line, which shows that
  // `it's` survives as one argument.
  expect(spawnSync('/bin/sh', ['-c', `printf '%s\n' ${paths}`], { encoding: 'utf8' }).stdout).toBe(
    `${real}/it's\n${real}/workspace\n`,
  );
});

test.each<[string, () => string | void, RegExp]>([
  [
    'sudo npm start',
    () => {
      vi.spyOn(process, 'getuid').mockReturnValue(0);
      vi.stubEnv('SUDO_COMMAND', '/usr/bin/npm start');
    },
    /不要用 sudo 启动/,
  ],
  ['a file in its place', () => import.meta.filename, /同名的文件/],
  ['a file above it', () => join(import.meta.filename, 'data'), /同名的文件/],
  ['a full disk', () => answer({ mkdirSync: () => fail('ENOSPC') }), /磁盘空间不足/],
  ['a disk that can only be read', () => answer({ mkdirSync: () => fail('EROFS') }), /只能读/],
  ['a place of others', () => answer({ mkdirSync: () => fail('EACCES') }), /不让新建[^]*OSTREL_DATA_DIR/],
  [
    'a folder of the system',
    () => {
      // The root of a disk holds names that aren't the server's, so no `chown` is offered for it,
      // and the refused access becomes the message.
      answer({ accessSync: () => fail('EACCES') });
      vi.spyOn(process, 'getuid').mockReturnValue(12345);
      return '/';
    },
    /没有权限[^]*OSTREL_DATA_DIR/,
  ],
  ['a file that can’t be opened', () => answer({ openSync: () => fail('EIO') }), /再运行一次/],
])('the user reads what to do about %s', async (_, prepare, text) => {
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
  });
  // Only some cases return a folder; for the others, `undefined` selects the default of `start`.
  await expect(start(prepare() || undefined)).rejects.toThrow(text);
});
