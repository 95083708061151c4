import { accessSync } from 'node:fs';
import { delimiter, isAbsolute, resolve } from 'node:path';

/**
 * The variables that every program of the user's gets. All others may have come with this server alone, such as keys.
 */
const KEPT = new RegExp(
  `^(${[
    'PATH|HOME|USER|LOGNAME|SHELL|LANG|LANGUAGE|LC_\\w+|TZ|TMPDIR',
    'DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XDG_\\w+|DBUS_SESSION_BUS_ADDRESS|SSH_AUTH_SOCK',
    'HTTPS?_PROXY|ALL_PROXY|NO_PROXY|\\w+_HOME|GOPATH|PYENV_ROOT|NVM_DIR',
    // Windows
    'SYSTEMROOT|SYSTEMDRIVE|WINDIR|COMSPEC|PATHEXT|TEMP|TMP|OS|PUBLIC|PSMODULEPATH',
    'USERNAME|USERDOMAIN|USERPROFILE|COMPUTERNAME|HOMEDRIVE|HOMEPATH|APPDATA|LOCALAPPDATA|ONEDRIVE',
    'ALLUSERSPROFILE|PROGRAMDATA|PROGRAMFILES(\\(X86\\))?|PROGRAMW6432|COMMONPROGRAM\\w+(\\(X86\\))?|PROCESSOR_\\w+|NUMBER_OF_PROCESSORS',
  ].join('|')})$`,
  'i',
);
const OWN = /^(OSTREL|NODE|NPM)_/i;

/** Tells programs that nobody can answer their questions, page through their output or see their colours. */
const UNATTENDED = {
  TERM: 'dumb',
  NO_COLOR: '1',
  PAGER: 'cat',
  GIT_PAGER: 'cat',
  GIT_TERMINAL_PROMPT: '0',
  // The message stays as it is. An editor would wait for the user.
  GIT_EDITOR: 'true',
  // Chinese names of files would be written as numbers.
  GIT_CONFIG_COUNT: '1',
  GIT_CONFIG_KEY_0: 'core.quotePath',
  GIT_CONFIG_VALUE_0: 'false',
  // Python would keep its output back, and lose it when the command is stopped.
  PYTHONUNBUFFERED: '1',
  PYTHONIOENCODING: 'utf-8',
  // Otherwise wsl.exe prints UTF-16, which other programs can't search.
  WSL_UTF8: '1',
};

/**
 * A pattern for the locales in which a shell reads a command as it was written, which is in UTF-8. In GBK, half a
 * character may swallow the backslash behind it.
 */
export const PLAIN_LOCALE = '(C|POSIX|(\\w+\\.)?(utf|UTF)-?8(@\\w+)?)?';
const OTHER_LOCALE = new RegExp(`^(LANG|LC_\\w+)=(?!${PLAIN_LOCALE}$)`);

/** The environment of a command, from the server's own. */
export const commandEnvironment = (own: NodeJS.ProcessEnv): NodeJS.ProcessEnv => ({
  ...pick(own, (name, value) => KEPT.test(name) && !OWN.test(name) && !OTHER_LOCALE.test(`${name}=${value}`)),
  ...UNATTENDED,
});

/**
 * The variables by which `npm start` describes this very project. The user's settings of npm, which it passes on too,
 * stay.
 */
const OF_NPM_START =
  /^(OSTREL_.*|npm_(package|lifecycle)_.*|npm_(command|execpath|node_execpath)|npm_config_(local_)?prefix|INIT_CWD|NODE)$/i;

/**
 * The user's whole environment, for a program that they have chosen themselves: it may need their proxy, their mirror or
 * their certificates.
 */
export const userEnvironment = (own: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  pick(own, (name) => !OF_NPM_START.test(name));

const pick = (own: NodeJS.ProcessEnv, isWanted: (name: string, value: string) => boolean): NodeJS.ProcessEnv =>
  Object.fromEntries(
    Object.entries(own)
      .filter(([name, value]) => isWanted(name, value!))
      .map(([name, value]) => [name, /^path$/i.test(name) ? searchedFolders(value!).join(delimiter) : value]),
  );

/**
 * The folders of PATH, without the project's own, which `npm start` puts in front of the user's: its tools would run in
 * place of theirs. An empty or relative entry means the folder where a program works, and so whatever somebody has
 * put there.
 */
export const searchedFolders = (path: string) =>
  path
    .split(delimiter)
    .filter((folder) => isAbsolute(folder.replaceAll('"', '')) && !folder.split(/[\\/]/).includes('node_modules'));

/**
 * The file that runs when a program is called by one of these names, or by a whole path. Looks only where the system would
 * look, in the same order: a place behind may be on a drive that doesn't answer.
 */
export const findProgram = (names: readonly string[], path = process.env.PATH ?? ''): string | undefined =>
  searchedFolders(path)
    .flatMap((folder) => names.map((name) => resolve(folder, name)))
    .find(isThere);

/** `existsSync` would also follow links, and those to programs from Windows' store can't be followed. */
function isThere(file: string): boolean {
  try {
    accessSync(file);
    return true;
  } catch {
    return false;
  }
}
