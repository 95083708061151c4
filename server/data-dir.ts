/** Finds out at the start whether the user can use the data directory, and says what to do if they can't. */
import { accessSync, constants, existsSync, mkdirSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, parse, sep } from 'node:path';
import { type Config, commandWith } from './config.ts';
import { isRefused } from './patience.ts';
import { isFull, SQLITE, sqliteCode } from './sqlite-errors.ts';

type Folders = Pick<Config, 'dataDir' | 'workspace'>;

/** Makes the data directory, unless it is there. Throws with a message for the user when they can't use it. */
export function openDataDir({ dataDir, workspace }: Folders) {
  if (isStrandedBySudo(dataDir))
    throw new Error('请不要用 sudo 启动：数据会归系统管理员所有，以后你自己就打不开了。\n直接运行 npm start 就行。');
  let stranded: string[];
  try {
    mkdirSync(dataDir, { recursive: true, mode: 0o700 });
    stranded = findStranded(dataDir);
  } catch (error) {
    throw new Error(explainDataDir(dataDir, error), { cause: error });
  }
  if (stranded.length === 0) return;
  if (isBelowHome(workspace) && isForeign(workspace)) stranded.push(workspace);
  // `chown` doesn't follow a link to a folder that was moved to another disk.
  const paths = stranded.map((path) => quoted(realpathSync(path))).join(' ');
  throw new Error(
    `数据文件夹里有另一个用户的文件，打不开：${dataDir}
以前多半用 sudo 启动过。请复制下面这一整行，粘贴到终端里，按回车。它会问这台电脑的登录密码（输入时不显示）：

  sudo chown -R ${process.getuid!()} ${paths}

然后再运行一次 npm start，不要加 sudo。`,
  );
}

/** What the server keeps in the directory. Beside it, the root of a disk has folders that belong to the system. */
const OWN_NAME = /^(ostrel\..*|config\.json|https\.pem|logs|mods|skills)$/;

/** What the user has to take back from another one: the directory, or files in it. Throws if it isn't theirs to take. */
function findStranded(dataDir: string): string[] {
  const isClosed = isForeign(dataDir);
  const names = isClosed ? [] : readdirSync(dataDir).filter((name) => OWN_NAME.test(name));
  const files = names.map((name) => join(dataDir, name)).filter(isForeign);
  if (!isClosed && files.length === 0) return [];
  if (isOurs(dataDir)) return [dataDir];
  accessSync(dataDir, constants.R_OK | constants.W_OK);
  return files;
}

/** Whether a directory is this program's alone. Another one, such as `/`, would be ruined if the user took all of it. */
function isOurs(dataDir: string): boolean {
  if (isBelowHome(dataDir)) return true;
  try {
    return readdirSync(dataDir).every((name) => OWN_NAME.test(name));
  } catch {
    // It is closed to others, as this program makes it.
    return true;
  }
}

const isBelowHome = (path: string) => path.startsWith(homedir() + sep);

/**
 * Whether `sudo npm start` would leave data behind that a start without it can't use, or doesn't find: `sudo` often changes
 * the home folder, too. Whoever works as root all the time, or has always started it so, goes on.
 */
const isStrandedBySudo = (dataDir: string, { SUDO_COMMAND = '' } = process.env) =>
  process.getuid?.() === 0 && /(^|\/)npm( |$)/.test(SUDO_COMMAND) && ownerOf(dataDir) !== 0;

/** Whether a file or folder belongs to another user, who keeps this one out. `sudo` leaves such files behind. */
function isForeign(path: string): boolean {
  const owner = ownerOf(path);
  if (owner === undefined || owner === process.getuid?.()) return false;
  try {
    accessSync(path, constants.R_OK | constants.W_OK);
    return false;
  } catch {
    return true;
  }
}

/** The owner's number; undefined where nothing can be found, and on Windows, which has none. */
function ownerOf(path: string): number | undefined {
  try {
    return process.getuid && statSync(path).uid;
  } catch {
    return undefined;
  }
}

const quoted = (path: string) => `'${path.replaceAll("'", `'\\''`)}'`;

/** Whether Node or SQLite has thrown it, in English, and not we. */
export const isFromSystem = (error: unknown) =>
  Boolean((error as NodeJS.ErrnoException).syscall) || sqliteCode(error) !== 0;

/** Why the data directory, or a file in it, can't be used, and what the user can do. */
export function explainDataDir(dataDir: string, error: unknown): string {
  const elsewhere = commandWith('OSTREL_DATA_DIR', join(homedir(), 'ostrel-data'));
  return `数据文件夹用不了：${dataDir}
${adviceOn(dataDir, error as Error)}

也可以换一个文件夹，从空的开始：
${elsewhere}`;
}

function adviceOn(dataDir: string, error: NodeJS.ErrnoException): string {
  const { code = '', message } = error;
  // Of a folder that it protects, Windows may also say that it can't be found.
  const isProtected = process.platform === 'win32' && code === 'ENOENT' && existsSync(parse(dataDir).root);
  if (isFull(error)) return '磁盘空间不足。请腾出一些空间，再运行一次 npm start。';
  if (['EEXIST', 'ENOTDIR'].includes(code)) return '这里有一个同名的文件。请把它移走，再运行一次 npm start。';
  if (isProtected || isRefused(error) || REFUSED_BY_SQLITE.includes(sqliteCode(error)))
    return process.platform === 'win32' ? RIGHTS_ON_WINDOWS : adviceOnRights(dataDir);
  if (['ENOENT', 'EROFS', 'ENODEV', 'ENXIO'].includes(code))
    return '它所在的磁盘没有接上，或者只能读、不能写。请接好磁盘，再运行一次 npm start。';
  if (([SQLITE.IO_ERROR, SQLITE.PROTOCOL] as number[]).includes(sqliteCode(error)))
    return `数据库在这里读写出错（${message}）。网络盘和同步盘多半不行：要放在这台电脑自己的磁盘上。`;
  return `${message}\n请再运行一次 npm start。`;
}

const REFUSED_BY_SQLITE: number[] = [SQLITE.PERMISSION, SQLITE.READ_ONLY, SQLITE.CANT_OPEN];

function adviceOnRights(dataDir: string): string {
  if (!existsSync(dataDir))
    return '还没有这个文件夹，系统也不让新建。如果它在移动硬盘或网络盘上，请先接好，再运行一次 npm start。';
  if (ownerOf(dataDir) !== process.getuid!()) return '你没有权限在这里写文件。';
  return `这个文件夹不让写。请在终端里运行下面这一行，再运行一次 npm start：\n\n  chmod -R u+rwX ${quoted(dataDir)}`;
}

const RIGHTS_ON_WINDOWS = `Windows 不让本程序在这里写文件。请右键点它，在「属性」里取消「只读」；如果它在「文档」「桌面」这些文件夹里，就在「Windows 安全中心 → 病毒和威胁防护 → 勒索软件防护」里允许 ${process.execPath}。`;
