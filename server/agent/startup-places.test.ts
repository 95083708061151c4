/*
 * Gives `mayRunLater` paths in Unix, macOS and Windows layouts and compares its answer with the
 * expected one.
 */
import { expect, test } from 'vitest';
import { mayRunLater } from './startup-places.ts';

const unix = { home: '/me', workspace: '/me/.work' };
const mac = { home: '/u/me', workspace: '/u/me/own' };
const windows = { home: 'C:\\Users\\me', workspace: 'C:\\Users\\me\\work' };

test.for([
  ['/me/.bashrc', unix, true],
  ['/me/notes/.env', unix, false],
  ['/me/.work/.gitignore', unix, false],
  ['/me/.work/.git/hooks/post-commit', unix, true],
  ['/me/.bashrc', { ...unix, workspace: '/me' }, true],
  ['/etc/cron.d/x', unix, true],
  ['/data/etc/x.txt', unix, false],
  ['/opt/tools/ls', unix, true],
  ['/u/me/Library/LaunchAgents/x.plist', mac, true],
  ['/u/me/Library/Mobile Documents/com~apple~CloudDocs/诗.md', mac, false],
  ['/u/me/own/.GIT/config', mac, true],
  ['C:\\Users\\me\\AppData\\Roaming\\Microsoft\\Windows\\Start Menu\\Programs\\Startup\\x.bat', windows, true],
  ['D:\\桌面\\诗.md', windows, false],
] as const)('%s may run later or not', ([path, folders, expected]) => {
  // Only the very object `windows` selects win32. The macOS layout runs as Linux, since both
  // follow POSIX path rules. `/opt/tools` is in the PATH given below, which alone makes
  // `/opt/tools/ls` a program place.
  const platform = folders === windows ? 'win32' : 'linux';
  expect(
    mayRunLater(path, folders, { platform, path: platform === 'win32' ? 'C:\\Windows' : '/usr/bin:/opt/tools' }),
  ).toBe(expected);
});
