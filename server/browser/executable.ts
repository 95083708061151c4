/*
 * Finds a browser to run: the one the user has named, or else the first runnable file among the
 * usual places of the platform.
 */
import { accessSync, constants, statSync } from 'node:fs';
import { join } from 'node:path';
import { Refused } from '../http.ts';
import { searchedFolders } from '../programs/environment.ts';

const PROGRAMS = ['google-chrome', 'google-chrome-stable', 'microsoft-edge', 'chromium', 'chromium-browser'];
const APPLICATIONS = ['Google Chrome', 'Microsoft Edge', 'Chromium'];
const ON_WINDOWS = [
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
  'Chromium/Application/chrome.exe',
];

/** The path of the browser that the user has named, or of an installed one that she can use. Null without any. */
export function findBrowser(named: string | undefined, env = process.env, platform = process.platform): string | null {
  // An empty name counts as none. A named path that can't run throws below instead of giving way
  // to an installed browser.
  if (!named) return installed(env, platform).find(isProgram) ?? null;
  if (isProgram(named)) return named;
  throw new Refused(409, 'NO_BROWSER', `环境变量 OSTREL_BROWSER 指的不是能运行的程序：${named}。请改对，或去掉它。`);
}

function installed(env: NodeJS.ProcessEnv, platform: string): string[] {
  if (platform === 'win32') {
    // A variable may be unset, and `join` throws on undefined.
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(
      (folder) => folder !== undefined,
    );
    // Programs come before folders: Chrome in the last folder still wins over Edge in the first.
    // The other platforms keep this order, too.
    return ON_WINDOWS.flatMap((program) => folders.map((folder) => join(folder, program)));
  }
  if (platform === 'darwin') {
    const folders = ['/Applications', join(env.HOME ?? '/', 'Applications')];
    return APPLICATIONS.flatMap((name) => folders.map((folder) => `${folder}/${name}.app/Contents/MacOS/${name}`));
  }
  const folders = searchedFolders(env.PATH ?? '');
  return PROGRAMS.flatMap((name) => folders.map((folder) => join(folder, name)));
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    // Folders can pass the check for execution as well, so it must also be a file. A missing path
    // throws and counts as no program.
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
