import { execFileSync } from 'node:child_process';
import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { withInstruction } from './config.ts';

test.skipIf(process.platform === 'win32').each([
  ['端口 3999 已被占用。请关掉占用它的程序，或用 OSTREL_PORT 换一个端口。', 'OSTREL_PORT', '8080'],
  ['你没有权限在这里写文件。请用 OSTREL_DATA_DIR 换一个文件夹。', 'OSTREL_DATA_DIR', `${homedir()}/ostrel`],
])('what “%s” tells the user to enter sets the variable', (message, name, value) => {
  const [, command] = /输入 (.*)$/.exec(withInstruction(message, false))!;
  expect(execFileSync('sh', ['-c', command!.replace('npm start', `printenv ${name}`)], { encoding: 'utf8' })).toBe(
    `${value}\n`,
  );
});
