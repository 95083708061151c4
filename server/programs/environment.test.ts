import { expect, test } from 'vitest';
import { commandEnvironment } from './environment.ts';

test('a command finds what the user has set up, and nothing of this server', () => {
  const own = {
    PATH: '/app/node_modules/.bin:/usr/bin',
    HOME: '/home/me',
    LC_ALL: 'zh_CN.UTF-8',
    JAVA_HOME: '/java',
    https_proxy: 'http://127.0.0.1:7890',
    SystemRoot: 'C:\\Windows',
    'ProgramFiles(x86)': 'C:\\x86',
  };
  const servers = {
    OSTREL_PORT: '1',
    OSTREL_HOME: '/x',
    NODE_OPTIONS: '--import x',
    NODE_ENV: 'test',
    npm_config_user_agent: 'npm',
    INIT_CWD: '/app',
    OPENAI_API_KEY: 'sk-1',
  };
  const given = commandEnvironment({ ...own, ...servers });
  expect(given).toMatchObject({ ...own, PATH: '/usr/bin' });
  expect(Object.keys(given).filter((name) => name in servers)).toEqual([]);
});
