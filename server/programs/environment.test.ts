/*
 * Checks what `commandEnvironment` and `userEnvironment` let through. The first test compares
 * made-up variables; the other two run the real git and npm with the resulting environment, which
 * shows whether its settings take effect there.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { spawnSync } from 'cross-spawn';
import { expect, onTestFinished, test } from 'vitest';
import { ROOT } from '../../scripts/project.mjs';
import { commandEnvironment, userEnvironment } from './environment.ts';

test('a command finds what the user has set up, and nothing of this server', () => {
  const own = {
    PATH: ':/app/node_modules/.bin:bin:/usr/bin',
    HOME: '/home/me',
    LC_ALL: 'zh_CN.UTF-8',
    JAVA_HOME: '/java',
    https_proxy: 'http://127.0.0.1:7890',
    SystemRoot: 'C:\\Windows',
    'ProgramFiles(x86)': 'C:\\x86',
  };
  // `OSTREL_HOME` also fits the kept `\w+_HOME`, and `LC_CTYPE` the kept `LC_\w+`, so these two
  // test the exclusions that come after that list.
  const servers = {
    OSTREL_PORT: '1',
    OSTREL_HOME: '/x',
    NODE_OPTIONS: '--import x',
    NODE_ENV: 'test',
    npm_config_user_agent: 'npm',
    INIT_CWD: '/app',
    OPENAI_API_KEY: 'sk-1',
    // A shell would read the command in this encoding.
    LC_CTYPE: 'zh_CN.GBK',
  };
  const given = commandEnvironment({ ...own, ...servers });
  // Of the four entries in PATH, only `/usr/bin` is both absolute and outside `node_modules`.
  // `toMatchObject` tolerates the variables that `commandEnvironment` adds.
  expect(given).toMatchObject({ ...own, PATH: '/usr/bin' });
  expect(Object.keys(given).filter((name) => name in servers)).toEqual([]);
});

test.skipIf(spawnSync('git', ['--version']).error)(
  'git writes Chinese names as they are, and waits for no editor',
  () => {
    const cwd = mkdtempSync(join(tmpdir(), 'ostrel-git-'));
    onTestFinished(() => rmSync(cwd, { recursive: true }));
    writeFileSync(join(cwd, '清单.txt'), '');
    const env = commandEnvironment(process.env);
    // Without `GIT_EDITOR`, which outranks `core.editor`, the commit would sleep for 99 seconds.
    // The `#` hides the file name that git appends.
    const git = (...args: string[]) =>
      spawnSync('git', ['-c', 'core.editor=sleep 99 #', ...args], { cwd, env, encoding: 'utf8' });
    git('init');
    expect(git('status', '--short').stdout).toBe('?? 清单.txt\n');
    const me = ['-c', 'user.name=a', '-c', 'user.email=a@b.c'];
    expect(git(...me, 'commit', '--allow-empty').stderr).toContain('empty commit message');
  },
);

test("under `npm start`, the user's npm keeps to the user's settings", () => {
  const asStarted = {
    ...process.env,
    PATH: [join(ROOT, 'node_modules/.bin'), process.env.PATH].join(delimiter),
    npm_config_local_prefix: ROOT,
    npm_config_registry: 'https://mirror.example',
    OSTREL_DATA_DIR: '/data',
  };
  // `userEnvironment` lets this one through, and npm would then report its value instead of
  // deriving the path from the prefix.
  delete (asStarted as NodeJS.ProcessEnv).npm_config_globalconfig;
  const env = userEnvironment(asStarted);
  expect(env).toMatchObject({ npm_config_registry: 'https://mirror.example' });
  expect(env).not.toHaveProperty('OSTREL_DATA_DIR');
  const { stdout } = spawnSync('npm', ['config', 'get', 'globalconfig'], { env, cwd: tmpdir(), encoding: 'utf8' });
  // An empty output, as from an npm that failed, would pass the next check alone.
  expect(stdout).toContain('npmrc');
  expect(stdout).not.toContain(ROOT);
});
