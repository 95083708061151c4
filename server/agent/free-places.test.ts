import { expect, test } from 'vitest';
import { type Folders, freePlace } from './free-places.ts';

const unix: Folders = {
  platform: 'linux',
  home: '/me',
  documents: ['/me/桌面', '/me/Documents', '/me'],
  workspace: '/me/.work',
  dataDir: '/me/.ostrel',
  programDir: '/opt/ostrel',
  path: '/usr/bin:/me/.work/bin',
};
const windows: Folders = {
  platform: 'win32',
  home: 'C:\\Users\\me',
  documents: ['D:\\桌面', 'C:\\Users\\me\\Documents'],
  workspace: 'C:\\Users\\me\\work',
  dataDir: 'C:\\Users\\me\\.ostrel',
  programDir: 'C:\\ostrel',
  path: 'C:\\Windows',
};

test.for([
  ['/me/.work/游戏/main.py', unix, 'workspace'],
  ['/me/.work/.git/hooks/post-commit', unix, null],
  ['/me/.work/repository/HEAD', unix, null],
  ['/me/.work/-rf', unix, null],
  ['/me/.work/bin/ls', unix, null],
  ['/me/桌面/诗/春.md', unix, 'documents'],
  ['/me/Documents/package.json', unix, null],
  ['/me/Documents/project/CMakeLists.txt', unix, null],
  ['/me/Documents/CLAUDE.local.md', unix, null],
  ['/me/Documents/.notes/a.md', unix, null],
  ['/me/a.md', unix, null],
  ['/me/.bashrc', unix, null],
  ['/etc/a.txt', unix, null],
  // Those who give her a folder of their own keep what programs load from there.
  ['/me/package.json', { ...unix, workspace: '/me' }, null],
  ['/me/Documents/a.txt', { ...unix, workspace: '/me' }, 'documents'],
  ['/ai/package.json', { ...unix, workspace: '/ai', dataDir: '/ai/data' }, null],
  ['D:\\桌面\\诗.md', windows, 'documents'],
  ['C:\\Users\\me\\Documents\\WindowsPowerShell\\profile.ps1', windows, null],
  ['C:\\Users\\me\\work\\sub\\Desktop.ini', windows, null],
  ['C:\\Users\\me\\AppData\\Roaming\\a.txt', windows, null],
] as const)('%s is free or not', ([path, folders, expected]) => {
  expect(freePlace(path, 'file', folders)).toBe(expected);
});
