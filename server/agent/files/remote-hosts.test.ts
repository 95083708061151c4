/*
 * Checks which computer `strangerIn` names for a Windows path, and that it names none for places
 * of the user's own or nearby. Each text passes through `absolutePath` first, as it does in the
 * routes.
 */
import { expect, test } from 'vitest';
import { absolutePath } from './paths.ts';
import { strangerIn } from './remote-hosts.ts';

/**
 * A home on a drive has no host, so only `own.example` and `files.example` count as the user's own
 * here. The capitals in `Files.Example` check that hosts are compared without regard to case.
 */
const bases = {
  home: 'C:\\Users\\我',
  workspace: '\\\\own.example\\work',
  knownFolders: async () => ({ desktop: 'D:\\桌面', documents: '\\\\Files.Example\\me' }),
};

test.for([
  ['\\\\evil.example\\share', 'evil.example'],
  ['//Evil.Example/x/../y', 'evil.example'],
  ['\\\\?\\UNC\\evil.example\\x\\y', 'evil.example'],
  ['\\\\.\\unc\\evil.example\\x\\y', 'evil.example'],
  ['\\\\evil@SSL@443\\DavWWWRoot\\x', 'evil@ssl@443'],
  ['\\\\nas#.evil.example\\x', 'nas#.evil.example'],
  ['\\\\evil。example\\x', 'evil。example'],
  ['\\\\8.8.8.8\\x', '8.8.8.8'],
  ['\\\\;LanmanRedirector\\evil.example\\x', ';lanmanredirector\\evil.example'],
  ['\\\\134744072\\x', '134744072'],
])('the user hears of the computer in %s first', async ([text, host]) => {
  expect(await strangerIn(await absolutePath(text!, bases, 'win32'), bases)).toBe(host);
});

test.for([
  'D:\\evil.example\\x',
  'a.txt',
  '%DOCUMENTS%\\a.txt',
  '\\\\files.example\\me\\a.txt',
  '\\\\NAS\\照片',
  '\\\\我的电脑\\照片',
  '\\\\nas.local\\照片',
  '\\\\192.168.1.5\\照片',
  '\\\\wsl.localhost\\Ubuntu\\home',
  '\\\\wsl$\\Ubuntu\\home',
])('%s lies on no stranger’s computer', async (text) => {
  expect(await strangerIn(await absolutePath(text, bases, 'win32'), bases)).toBeUndefined();
});
