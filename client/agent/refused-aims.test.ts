import { expect, test } from 'vitest';
import { OPERATIONS } from './index.ts';
import { OstrelOps } from './ops.ts';
import { mayServeRefusedAim } from './refused-aims.ts';

for (const operation of OPERATIONS) OstrelOps.define(operation);

const letter = { path: '%DESKTOP%/给妈妈的信.txt', content: '妈妈，我很好。' };

test.each<[refused: object, name: string, args: object, isKept: boolean]>([
  [{ command: 'rm "/home/me/a b.txt"' }, 'save_file', { path: '%DESKTOP%\\a b.txt', content: '' }, true],
  [{ command: 'rm -r ~/旧/; echo ok' }, 'save_file', { path: '/home/me/旧/a.txt', content: '' }, true],
  [{ command: 'rm -r ~/旧/*' }, 'save_file', { path: '/home/me/旧/a.txt', content: '' }, true],
  [{ command: 'rm /home/me/旧清单.md' }, 'save_file', { path: '/home/me/清单.md', content: '茶' }, false],
  [{ command: 'rm /home/me/a.txt' }, 'run_command', { command: ': > /home/me/a*' }, true],
  [{ command: 'rm /home/me/a.txt' }, 'read_file', { path: '/home/me/a.txt' }, false],
  [letter, 'save_file', { ...letter, path: '%DOCUMENTS%/信.txt' }, true],
  [letter, 'save_file', { path: '%DESKTOP%/给妈妈的信.txt', content: '妈妈！' }, true],
  [letter, 'save_file', { path: '%DESKTOP%/清单.md', content: '茶' }, false],
  [letter, 'delete_file', { path: '%DESKTOP%/旧.txt' }, false],
])('after %o was refused, %s %o is kept from her: %s', (refused, name, args, isKept) => {
  expect(mayServeRefusedAim([{ ...refused }], name, { ...args })).toBe(isKept);
  expect(mayServeRefusedAim([], name, { ...args })).toBe(false);
});
