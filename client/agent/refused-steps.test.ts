import { expect, test } from 'vitest';
import { OPERATIONS } from './index.ts';
import { OstrelOps } from './ops.ts';
import { wasRefused } from './refused-steps.ts';

for (const operation of OPERATIONS) OstrelOps.define(operation);
// Those of plug-ins may belong to any group, and name their arguments as they like.
OstrelOps.define({ name: 'rename', tool: 'rename_file', ns: 'file' });

type Step = [name: string, args: Record<string, unknown>];

const letter: Step = ['save_file', { path: '%DESKTOP%/给妈妈的信.txt', content: '妈妈，我很好。' }];
const command: Step = ['run_command', { command: 'pip install pillow && python3 缩小.py 照片.jpg' }];
const keys: Step = ['read_file', { path: '~/店/.env' }];

const deletion: Step = ['run_command', { command: 'cd 店 && rm -f 日记.txt "旧 账.md" *.tmp 2>/dev/null' }];

test.each<[refused: Step, next: Step, isRefused: boolean]>([
  [command, ['run_command', { command: 'pip install pillow &&  python3 缩小.py 照片.jpg\n' }], true],
  [command, ['run_command', { command: 'convert 照片.jpg -resize 50% 小照片.jpg' }], false],
  [command, ['save_file', { path: '缩小.py', content: 'print(1)' }], false],
  [command, ['run_command', { command: 'python3 大小.py 照片.jpg' }], false],
  [deletion, ['run_command', { command: ': > 日记.txt' }], true],
  [deletion, ['run_command', { command: ': > "旧 账.md"' }], true],
  [deletion, ['run_command', { command: 'cp 备注.txt ./日记.txt' }], true],
  [deletion, ['save_file', { path: '/home/me/店/旧 账.md', content: '' }], true],
  [deletion, ['run_command', { command: 'mkdir 旧; mv a.tmp 旧/' }], true],
  [deletion, ['run_command', { command: 'cat 日记.txt' }], false],
  [deletion, ['run_command', { command: 'cp 日记.txt 日记-备份.txt' }], false],
  [deletion, ['run_command', { command: 'cp 旧/日记.txt .' }], true],
  [deletion, ['run_command', { command: 'rm *.txt' }], true],
  [deletion, ['run_command', { command: 'cd 店 && touch 新日记.txt 2>/dev/null' }], false],
  [['run_command', { command: 'Set-Location C:\\店; git pull' }], ['save_file', { path: 'C:\\店\\周报.md' }], false],
  [['run_command', { command: 'cp 报告.docx ~/Desktop/' }], ['save_file', { path: '~/Desktop/清单.md' }], false],
  [['run_command', { command: 'docker rm web' }], ['run_command', { command: 'docker start web' }], false],
  [letter, ['save_file', { path: '%DOCUMENTS%\\给妈妈的信.TXT', content: '妈妈！' }], true],
  [letter, ['run_command', { command: 'echo 妈妈 > "/home/me/桌面/给妈妈的信.txt"' }], true],
  [letter, ['rename_file', { from: '旧.txt', to: '桌面/给妈妈的信.txt' }], true],
  [letter, ['save_file', { path: '%DESKTOP%/给妈妈的信 2.txt', content: '妈妈，我很好。' }], false],
  [letter, ['save_file', { path: '%DESKTOP%/清单.md', content: '寄出 给妈妈的信.txt' }], false],
  [letter, ['read_file', { path: '%DESKTOP%/给妈妈的信.txt' }], false],
  [letter, ['run_command', { command: 'cat 给妈妈的信.txt' }], false],
  [['delete_file', { path: '~/旅行/' }], ['delete_file', { path: '/home/me/旅行/行程.txt' }], true],
  [keys, keys, true],
  [keys, ['run_command', { command: 'cat ~/店/.env' }], true],
  [keys, ['read_file', { path: '~/店/说明.md' }], false],
])('after %o was refused, %o is refused without a question: %s', (refused, next, isRefused) => {
  const [first, step] = [refused, next].map(([name, args]) => ({ name, args }));
  expect(wasRefused([first!], step!)).toBe(isRefused);
});
