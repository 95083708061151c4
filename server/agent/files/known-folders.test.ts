/*
 * Checks where the user's folders are found on Linux and Windows, in a temporary home. The
 * platform is an argument, so the Windows test runs on Unix, with a shell script as reg.exe. Each
 * test opens its own lookup, because the answer is kept inside it, and asks before and after the
 * files are put in place.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { openKnownFolders } from './known-folders.ts';

const home = await mkdtemp(join(tmpdir(), 'ostrel-home-'));
afterAll(() => rm(home, { recursive: true }));
afterEach(() => vi.useRealTimers());

const usual = {
  desktop: `${home}/Desktop`,
  documents: `${home}/Documents`,
  downloads: `${home}/Downloads`,
  pictures: `${home}/Pictures`,
};

/**
 * The mode makes the file executable, which the script in the place of reg.exe needs.
 */
async function put(path: string, content: string) {
  await mkdir(dirname(join(home, path)), { recursive: true });
  await writeFile(join(home, path), content, { mode: 0o700 });
}

test('Linux: folders that the user has moved are found, after a while also those moved since', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', '');
  // Only the clock is faked: the age of an answer is measured with Date.now(), while reading files
  // goes on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  const folders = openKnownFolders(home, 'linux');
  expect(await folders()).toEqual(usual);
  await put(
    '.config/user-dirs.dirs',
    '# XDG_DESKTOP_DIR="$HOME/x"\nXDG_DESKTOP_DIR="$HOME/桌面"\nXDG_DOWNLOAD_DIR="/data/dl"\nXDG_PICTURES_DIR="$HOME/图片"\n',
  );
  expect(await folders()).toEqual(usual);
  // The clock stood still until now, so this reaches the limit exactly, and an answer of that age
  // is already renewed.
  vi.advanceTimersByTime(60_000);
  expect(await folders()).toEqual({
    ...usual,
    desktop: `${home}/桌面`,
    downloads: '/data/dl',
    pictures: `${home}/图片`,
  });
});

/** Puts a program in the place of Windows' `reg.exe`. Its second argument is `export`, the third the file. */
const registry = (script: string) => put('System32/reg.exe', `#!/bin/sh\n${script}\n`);
/**
 * Base64 carries the UTF-16 bytes through the script, as a shell's text can't hold the zeros among
 * them.
 */
const exported = (text: string) => `printf %s ${Buffer.from(text, 'utf16le').toString('base64')} | base64 -d > "$3"`;

test.skipIf(process.platform === 'win32')('Windows: the registry tells, and a failure gives no guess', async () => {
  vi.stubEnv('SystemRoot', home);
  vi.stubEnv('OneDrive', 'C:\\Users\\龘\\OneDrive');
  const folders = openKnownFolders(home, 'win32');
  // There is no reg.exe yet. A failed answer isn't kept, so the next call asks again without any
  // waiting.
  expect(await folders()).toEqual({});
  // "Common Desktop" must not pass for "Desktop", and a path with the unknown variable x leaves
  // downloads out.
  await registry(
    exported(
      [
        '\ufeffWindows Registry Editor Version 5.00\r\n\r\n[HKEY_CURRENT_USER\\…\\User Shell Folders]',
        '"Common Desktop"="C:\\\\x"',
        // %OneDrive%\桌面
        '"Desktop"=hex(2):25,00,4f,00,6e,00,65,00,44,00,72,00,69,00,76,00,65,00,25,00,\\\r\n  5c,00,4c,68,62,97,00,00',
        '"My Pictures"="D:\\\\图片"',
        '"Personal"="\\\\\\\\nas\\\\文档"',
        // %x%
        '"{374DE290-123F-4565-9164-39C4925E467B}"=hex(2):25,00,78,00,25,00,00,00\r\n',
      ].join('\r\n'),
    ),
  );
  // Whoever goes through the folders finds only known ones.
  expect(await folders()).toStrictEqual({
    desktop: 'C:\\Users\\龘\\OneDrive\\桌面',
    documents: '\\\\nas\\文档',
    pictures: 'D:\\图片',
  });
});
