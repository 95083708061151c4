import { expect, test } from 'vitest';
import { OPERATIONS } from './index.ts';
import { OstrelOps } from './ops.ts';
import { mayServeRefusedAim } from './refused-aims.ts';

for (const operation of OPERATIONS) OstrelOps.define(operation);
// Those of plug-ins may belong to any group, and name their arguments as they like.
OstrelOps.define({ name: 'rename', tool: 'rename_file', ns: 'file' });

const letter = { path: '%DESKTOP%/给妈妈的信.txt', content: '妈妈，我很好。' };
const command = { command: 'rm /home/me/a*' };

test.each<[refused: object, name: string, args: object, isKept: boolean]>([
  [command, 'save_file', { path: '/home/me/a.txt', content: '' }, true],
  [command, 'run_command', { command: ': > /home/me/a.txt' }, true],
  [command, 'read_file', { path: '/home/me/a.txt' }, false],
  [letter, 'run_command', { command: 'echo 妈妈 > 信.txt' }, true],
  [letter, 'save_file', { ...letter, path: '%DOCUMENTS%/信.txt' }, true],
  [letter, 'save_file', { path: '%DOCUMENTS%\\给妈妈的信.TXT', content: '妈妈！' }, true],
  [letter, 'save_file', { path: '%DESKTOP%/清单.md', content: '茶' }, false],
  [letter, 'delete_file', { path: '%DESKTOP%/旧.txt' }, false],
  [letter, 'rename_file', { from: '旧.txt', to: letter.path }, true],
  [{ path: '~/旅行/' }, 'delete_file', { path: '/home/me/旅行/行程.txt' }, true],
])('after %o was refused, %s %o is kept from her: %s', (refused, name, args, isKept) => {
  expect(mayServeRefusedAim([{ ...refused }], name, { ...args })).toBe(isKept);
  expect(mayServeRefusedAim([], name, { ...args })).toBe(false);
});
