import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { openKnownFolders } from './known-folders.ts';

const home = await mkdtemp(join(tmpdir(), 'ostrel-home-'));
afterAll(() => rm(home, { recursive: true }));
afterEach(() => vi.useRealTimers());

const usual = { desktop: `${home}/Desktop`, documents: `${home}/Documents`, downloads: `${home}/Downloads` };

async function put(path: string, content: string) {
  await mkdir(dirname(join(home, path)), { recursive: true });
  await writeFile(join(home, path), content, { mode: 0o700 });
}

test('Linux: folders that the user has moved are found, after a while also those moved since', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', '');
  vi.useFakeTimers({ toFake: ['Date'] });
  const folders = openKnownFolders(home, 'linux');
  expect(await folders()).toEqual(usual);
  await put(
    '.config/user-dirs.dirs',
    '# XDG_DESKTOP_DIR="$HOME/x"\nXDG_DESKTOP_DIR="$HOME/桌面"\nXDG_DOWNLOAD_DIR="/data/dl"\n',
  );
  expect(await folders()).toEqual(usual);
  vi.advanceTimersByTime(60_000);
  expect(await folders()).toEqual({ ...usual, desktop: `${home}/桌面`, downloads: '/data/dl' });
});

test.skipIf(process.platform === 'win32')(
  'Windows: the registry’s answer is read, and a failure does no harm',
  async () => {
    vi.stubEnv('SystemRoot', home);
    expect(await openKnownFolders(home, 'win32')()).toEqual(usual);
    // The registry doesn't have the third folder.
    const answer = Buffer.from('D:\\桌面|\\\\nas\\文档|').toString('base64');
    await put('System32/WindowsPowerShell/v1.0/powershell.exe', `#!/bin/sh\necho ${answer}\n`);
    expect(await openKnownFolders(home, 'win32')()).toEqual({
      ...usual,
      desktop: 'D:\\桌面',
      documents: '\\\\nas\\文档',
    });
  },
);
