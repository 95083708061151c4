import { posix, win32 } from 'node:path';
import { fileURLToPath } from 'node:url';
import { withoutEnd } from '../../../common/text.ts';
import { Refused } from '../../http.ts';
import { FOLDERS, type KnownFolders } from './known-folders.ts';

/** The folders that paths can begin with, or are relative to. */
export interface Bases {
  home: string;
  workspace: string;
  knownFolders(): Promise<KnownFolders>;
}

/**
 * The absolute path that a text of the model names: `%DESKTOP%\a.txt`, `桌面/a.txt`, `~/a.txt`, or relative to the
 * workspace. Links are not followed yet.
 */
export async function absolutePath(text: string, bases: Bases, platform = process.platform): Promise<string> {
  const path = await withoutAlias(bare(text, platform), bases);
  if (!path) throw new Refused(400, 'NO_PATH', '没有给出路径。');
  if (path.includes('\0')) throw invalid(path);
  if (platform === 'win32') return win32.resolve(bases.workspace, plainWindowsPath(path));
  if (/^[a-z]:[\\/]/i.test(path))
    throw new Refused(400, 'NO_DRIVES', `这台电脑不是 Windows，没有盘符：${path}。请用 ~ 或 %DESKTOP% 这样的写法。`);
  return posix.resolve(bases.workspace, path);
}

/** A path as it is meant: Windows copies it in quotation marks, and browsers as an address. */
function bare(text: string, platform: NodeJS.Platform): string {
  const path = text.trim().replace(/^(["'`])(.+)\1$/, '$2');
  if (!/^file:\/\/\//i.test(path)) return path;
  try {
    return fileURLToPath(path, { windows: platform === 'win32' });
  } catch {
    throw invalid(path);
  }
}

/** How shells and editors write the user's own folder. */
const HOME = /^(?:~|\$HOME|\$\{(?:env:)?HOME\}|\$\{userHome\}|\$env:USERPROFILE|%USERPROFILE%)(?=[\\/]|$)/i;

/** The path with the user's own folder in full, as a shell gives it to a program. */
export const inHome = (path: string, home: string) => path.replace(HOME, () => home);

/** How models write the user's folders without an alias. In her workspace, the user would never look for a file. */
const IN_WORDS: Record<string, string> = { 桌面: 'desktop', 文档: 'documents', 下载: 'downloads', 图片: 'pictures' };

/** `~/Desktop` is the user's desktop also where that lies in a cloud's folder, or is called 桌面. */
const ALIAS = /^(?:~(?:[\\/](Desktop|Documents|Downloads|Pictures))?|%([^%\\/]+)%|(桌面|文档|下载|图片))(?=[\\/]|$)/;

async function withoutAlias(given: string, { home, knownFolders }: Bases): Promise<string> {
  const path = given.replace(HOME, '~');
  const [start, own, alias, word = ''] = ALIAS.exec(path) ?? [];
  if (!start) return path;
  const wanted = IN_WORDS[word] ?? (own ?? alias)?.toLowerCase();
  const folder = FOLDERS.find((name) => name === wanted);
  if (alias && !folder)
    throw new Refused(
      400,
      'UNKNOWN_ALIAS',
      `不认识 ${start}。能用的有 %DESKTOP%、%DOCUMENTS%、%DOWNLOADS%、%PICTURES% 和 ~，或者写完整路径。`,
    );
  const base = folder ? (await knownFolders())[folder] : home;
  if (!base)
    throw new Refused(
      503,
      'UNKNOWN_FOLDER',
      `没有查到 ${start} 在这台电脑上的真实位置。请再试一次；还是不行，就问用户要完整路径，不要猜。`,
    );
  // Desktops without such a folder name the whole home in its place.
  const rest = path.slice(own && withoutEnd(base, /[\\/]/) === home ? 1 : start.length);
  // Models write the aliases with a backslash on every system.
  return base + (rest.startsWith('\\') ? rest.replaceAll('\\', '/') : rest);
}

export const DEVICE_NAME = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[\d¹²³]) *(\.|$)/i;
const DEVICE_SHARE = /^\\\\([?.]\\|[^\\]+\\(pipe|mailslot)$)/i;

/**
 * A Windows path in its plain form. Windows reads it literally after `\\?\`, and otherwise drops dots and blanks at the
 * end of a name; here both give the same path. Devices, pipes and alternate data streams (`a.txt:hidden`) are refused.
 */
function plainWindowsPath(path: string): string {
  const given = path.replaceAll('/', '\\');
  const prefix = /^\\\\[?.]\\(unc\\)?/i.exec(given);
  const plain = prefix ? (prefix[1] ? '\\\\' : '') + given.slice(prefix[0].length) : given;
  const root = /^(\\\\[^\\]+\\[^\\]+|[a-z]:)/i.exec(plain)?.[0] ?? '';
  const names = plain
    .slice(root.length)
    .split('\\')
    .map((name) => (/^\.\.? *$/.test(name) ? name.trimEnd() : withoutEnd(name, /[. ]/)));
  const isDevice = (prefix && !root) || DEVICE_SHARE.test(root) || names.some((name) => DEVICE_NAME.test(name));
  // oxlint-disable-next-line no-control-regex
  if (isDevice || names.some((name) => /[<>:"|?*\0-\x1f]/.test(name))) throw invalid(path);
  return root + (root && '\\') + names.join('\\');
}

const invalid = (path: string) =>
  new Refused(400, 'BAD_PATH', `这不是文件或文件夹的路径：${path.replaceAll('\0', '')}。请换一个名字，或写完整路径。`);
