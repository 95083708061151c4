/*
 * Checks where the persona may write without asking: `freePlace` answers 'workspace', 'documents'
 * or null for a path. The first test goes by made-up folders and names alone, for Unix and
 * Windows. The second builds real folders and takes the whole way from a tool server's settings
 * through `namedFolders` and `realFolders` to the answer.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type Folders, freePlace, namedFolders, realFolders } from './free-places.ts';
import type { AgentSetting } from './setting.ts';

/**
 * The folders overlap on purpose. The home is also listed among the documents, yet `/me/a.md` must
 * not be free, and `/me/.work/bin` holds programs although it lies in the workspace.
 */
const unix: Folders = {
  platform: 'linux',
  home: '/me',
  documents: ['/me/桌面', '/me/Documents', '/me'],
  workspace: '/me/.work',
  dataDir: '/me/.ostrel',
  programDir: '/opt/ostrel',
  programs: ['/usr/bin', '/me/.work/bin'],
};
const windows: Folders = {
  platform: 'win32',
  home: 'C:\\Users\\me',
  documents: ['D:\\桌面', 'C:\\Users\\me\\Documents'],
  workspace: 'C:\\Users\\me\\work',
  dataDir: 'C:\\Users\\me\\.ostrel',
  programDir: 'C:\\ostrel',
  programs: ['C:\\Windows'],
};

test.for([
  ['/me/.work/游戏/main.py', unix, 'workspace'],
  ['/me/.work/.git/hooks/post-commit', unix, null],
  ['/me/.work/repository/HEAD', unix, null],
  ['/me/.work/-rf', unix, null],
  ['/me/.work/x.app/Contents/Info.plist', unix, null],
  ['/me/.work/bin/ls', unix, null],
  ['/me/.work/自动副本/2027-01-01/诗.txt', unix, null],
  ['/me/桌面/诗/春.md', unix, 'documents'],
  ['/me/Documents/package.json', unix, null],
  ['/me/Documents/project/CMakeLists.txt', unix, null],
  ['/me/Documents/CLAUDE.local.md', unix, null],
  ['/me/Documents/.notes/a.md', unix, null],
  ['/me/a.md', unix, null],
  ['/me/.bashrc', unix, null],
  ['/etc/a.txt', unix, null],
  // Users who give her a folder of their own keep what programs load from there.
  ['/me/package.json', { ...unix, workspace: '/me' }, null],
  ['/me/Documents/a.txt', { ...unix, workspace: '/me' }, 'documents'],
  ['/ai/package.json', { ...unix, workspace: '/ai', dataDir: '/ai/data' }, null],
  ['D:\\桌面\\诗.md', windows, 'documents'],
  ['C:\\Users\\me\\Documents\\WindowsPowerShell\\profile.ps1', windows, null],
  ['C:\\Users\\me\\work\\sub\\Desktop.ini', windows, null],
  ['C:\\Users\\me\\work\\a.website', windows, null],
  ['C:\\Users\\me\\AppData\\Roaming\\a.txt', windows, null],
] as const)('%s is free or not', ([path, folders, expected]) => {
  expect(freePlace(path, 'file', folders)).toBe(expected);
});

test('what lies beside a tool server of the user is never free', async () => {
  // The system's temporary folder may itself be a link, so its real path is taken to match the
  // real paths that `realFolders` works with.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'ostrel-places-')));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const workspace = join(home, 'work');
  const tools = join(workspace, 'tools');
  mkdirSync(tools, { recursive: true });
  writeFileSync(join(tools, 'server.py'), '');
  // In the last case, `./tools/notes.json` starts from `cwd` and so means a folder `tools` in the
  // home, not the one in the workspace. Naming the workspace itself as an argument doesn't close
  // it either.
  for (const [server, expected] of [
    [{ command: 'python', args: ['./tools/server.py'] }, null],
    [{ command: 'uv', args: ['--directory', tools, 'run', 'server.py'] }, null],
    [{ command: './tools/server' }, null],
    [{ command: 'npx', args: ['server'], cwd: tools }, null],
    [{ command: 'npx', args: ['server', workspace, './tools/notes.json'], cwd: home }, 'workspace'],
  ] as const) {
    const setting = {
      values: { part: () => JSON.stringify([server]) },
      knownFolders: async () => ({}),
      ...{ home, workspace, dataDir: join(home, 'data'), programDir: join(home, 'program') },
    };
    const folders = await realFolders(await namedFolders(setting as unknown as AgentSetting));
    // The server is given as the message because the cases share one test: a failure then shows
    // which of them it was.
    expect(freePlace(join(tools, 'library.py'), 'file', folders), JSON.stringify(server)).toBe(expected);
    // A tool server closes its own folder, not the workspace around it.
    expect(freePlace(join(workspace, 'a.py'), 'file', folders)).toBe('workspace');
  }
});
