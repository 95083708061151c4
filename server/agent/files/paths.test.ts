/*
 * Gives absolutePath the spellings that models, shells and browsers use, and compares the path or
 * expects a refusal. Platform and folders are passed in and the disk isn't touched, so the Windows
 * cases run on any system. The last two tests replace knownFolders to show what happens when a
 * folder is the home itself or has no known place.
 */
import { expect, test } from 'vitest';
import { absolutePath } from './paths.ts';

/**
 * The places differ from the usual names in the home, so a result shows whether knownFolders was
 * asked.
 */
const linux = {
  home: '/me',
  workspace: '/me/own',
  knownFolders: async () => ({
    desktop: '/me/桌面',
    documents: '/data/docs',
    downloads: '/me/dl',
    pictures: '/me/图片',
  }),
};
/**
 * A drive's root ends with a backslash and a share begins with two: joining the rest of a path
 * must cope with both.
 */
const windows = {
  home: 'C:\\Users\\我',
  workspace: 'C:\\Users\\我\\work',
  knownFolders: async () => ({ desktop: 'D:\\桌面', documents: 'E:\\', downloads: '\\\\nas\\home\\dl' }),
};

// An alias counts only as a whole first name: $HOMES, ~other and 桌面清单.txt stay names in the
// workspace, and so does 桌面 after a leading dot.
test.for([
  ['a.txt', '/me/own/a.txt'],
  [' ../a b.txt ', '/me/a b.txt'],
  ['~', '/me'],
  ['~/x/..//y', '/me/y'],
  ['~other', '/me/own/~other'],
  ['$HOME/a', '/me/a'],
  ['~/Desktop/a.txt', '/me/桌面/a.txt'],
  ['~/Desktops', '/me/Desktops'],
  ['$HOMES/a', '/me/own/$HOMES/a'],
  ['file:///me/%E8%AF%97%201.txt', '/me/诗 1.txt'],
  ['"/me/a b.txt"', '/me/a b.txt'],
  ['“好”.txt', '/me/own/“好”.txt'],
  ['%DESKTOP%', '/me/桌面'],
  ['%Desktop%\\a\\b.txt', '/me/桌面/a/b.txt'],
  ['%documents%/a', '/data/docs/a'],
  ['100%/x%', '/me/own/100%/x%'],
  ['桌面/清单.txt', '/me/桌面/清单.txt'],
  ['文档', '/data/docs'],
  ['图片/猫.txt', '/me/图片/猫.txt'],
  ['%PICTURES%', '/me/图片'],
  ['~/Pictures/a', '/me/图片/a'],
  ['./桌面/清单.txt', '/me/own/桌面/清单.txt'],
  ['桌面清单.txt', '/me/own/桌面清单.txt'],
])('on Linux, %s is %s', async ([text, path]) => {
  expect(await absolutePath(text!, linux, 'linux')).toBe(path);
});

// D:a.txt starts at the drive's root, not at a current folder of that drive. In the long case, the
// prefix goes, "x. ." becomes x, ".. " becomes .. and removes the folder before it, which leaves
// C:\Users\x\a.
test.for([
  ['a.txt', 'C:\\Users\\我\\work\\a.txt'],
  ['c:/Users/x', 'c:\\Users\\x'],
  ['D:', 'D:\\'],
  ['D:a.txt', 'D:\\a.txt'],
  ['\\a.txt', 'C:\\a.txt'],
  ['~\\a.txt', 'C:\\Users\\我\\a.txt'],
  ['%UserProfile%\\a.txt', 'C:\\Users\\我\\a.txt'],
  ['%USERPROFILE%\\Desktop\\a.txt', 'D:\\桌面\\a.txt'],
  ['file:///D:/a%20b.txt', 'D:\\a b.txt'],
  ['"D:\\a b.txt"', 'D:\\a b.txt'],
  ['%DESKTOP%\\a.txt', 'D:\\桌面\\a.txt'],
  ['%DOCUMENTS%\\a.txt', 'E:\\a.txt'],
  ['%DOWNLOADS%', '\\\\nas\\home\\dl'],
  ['下载\\a.txt', '\\\\nas\\home\\dl\\a.txt'],
  ['\\\\?\\C:\\Users\\x. .\\.ostrel...\\.. \\a ', 'C:\\Users\\x\\a'],
  ['\\\\.\\C:\\x', 'C:\\x'],
  ['//?/UNC/localhost/C$/x', '\\\\localhost\\C$\\x'],
])('on Windows, %s is %s', async ([text, path]) => {
  expect(await absolutePath(text!, windows, 'win32')).toBe(path);
});

// %constructor% is here because names that every object inherits must not pass for folders. A
// prefix such as \\?\ is taken only before a drive or a share.
test.for([
  ['', 'linux'],
  ['a\0b', 'linux'],
  ['C:\\Users\\x', 'darwin'],
  ['%APPDATA%\\x', 'linux'],
  ['%constructor%', 'linux'],
  ['file:///me/a', 'win32'],
  ['a.txt:hidden', 'win32'],
  ['C:\\.ostrel::$INDEX_ALLOCATION\\x', 'win32'],
  ['\\\\.\\PhysicalDrive0', 'win32'],
  ['\\\\.\\pipe\\x', 'win32'],
  ['\\\\localhost\\pipe\\x', 'win32'],
  ['\\\\?\\GLOBALROOT\\Device\\x', 'win32'],
  ['\\??\\C:\\x', 'win32'],
  ['\\\\?\\\\\\?\\UNC\\evil.example\\x\\y', 'win32'],
  ['file://evil.example/x/y', 'win32'],
  ['file:////evil.example/x/y', 'win32'],
  ['C:\\x\\nul.txt', 'win32'],
  ['COM1 ', 'win32'],
] as const)('%s on %s is refused', async ([text, platform]) => {
  const bases = platform === 'win32' ? windows : linux;
  // The body tells a refusal from an error that the code merely ran into.
  await expect(absolutePath(text, bases, platform)).rejects.toMatchObject({ body: { ok: false } });
});

// Here the documents folder is the home, written with a slash at its end. Only the ~ is cut off
// then, so that Documents stays in the path.
test('where a desktop has no folder of that kind, the path is what it says', async () => {
  const bare = { ...linux, knownFolders: async () => ({ documents: '/me/' }) };
  expect(await absolutePath('~/Documents/a', bare, 'linux')).toBe('/me/Documents/a');
});

test('a folder whose place the system didn’t tell is refused, not guessed', async () => {
  const lost = { ...windows, knownFolders: async () => ({}) };
  await expect(absolutePath('%DESKTOP%\\a.txt', lost, 'win32')).rejects.toMatchObject({ status: 503 });
  // The home is known without asking the system, so a plain ~ still works.
  expect(await absolutePath('~\\a.txt', lost, 'win32')).toBe('C:\\Users\\我\\a.txt');
});
