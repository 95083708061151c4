/** The files that the persona can reach: her workspace in the app's folder, and a folder that the user has granted. */
import type { FilePlace } from '../../client/platform/phone/shell.ts';
import { callShell } from '../call.ts';
import { records } from './records.ts';

/** What the user can grant. */
export const FOLDERS: Record<string, FilePlace> = {
  文档: { directory: 'DOCUMENTS', path: '' },
  下载: { directory: 'EXTERNAL_STORAGE', path: 'Download' },
  图片: { directory: 'EXTERNAL_STORAGE', path: 'Pictures' },
};
const WORKSPACE: FilePlace = { directory: 'DATA', path: 'agent-workspace' };

const callFiles = (method: string, record: object) =>
  callShell('OstrelFiles', method, record).catch((error: Error & { code?: string }) => {
    throw error.code === 'ENOENT' ? new Error('没有这个文件或文件夹', { cause: 'missing' }) : error;
  });

/** A file by its path. With "saf:" in front it lies in the granted folder. */
function placeOf(path: string): FilePlace {
  const [, prefix, inside = ''] = /^(saf:)?(.*)$/s.exec(path.trim()) ?? [];
  const names = inside.split('/').filter((name) => name && name !== '.');
  // Such a path means a place elsewhere on the phone. Below this folder, nobody would find the file.
  const isAbsolute = inside.startsWith('/') && names.length > 0;
  if (isAbsolute || names.includes('..')) throw new Error(`没有权限：${path} 不在可以读写的文件夹里`);
  const folder = prefix ? FOLDERS[records.folder ?? ''] : WORKSPACE;
  if (!folder) throw new Error('没有权限：还没有授权文件夹');
  return { ...folder, path: [folder.path, ...names].join('/') };
}

/** What lies in a folder. The workspace and what is granted come into being with their first file. */
async function entries(path: string): Promise<{ name: string; type?: string; size?: number }[]> {
  try {
    return (await callFiles('readdir', placeOf(path))).files;
  } catch (error) {
    if ((error as Error).cause === 'missing' && /^(saf:)?$/.test(path)) return [];
    throw error;
  }
}

export async function listFiles(path: string): Promise<string> {
  const files = await entries(path || (records.folder === null ? '' : 'saf:'));
  const lines = files.map(({ name, type, size }) =>
    type === 'directory' ? `${name}/` : `${name}（${size ?? 0} 字节）`,
  );
  return lines.join('\n') || '这个文件夹是空的';
}

export async function readTextFile(path: string): Promise<string> {
  const { data } = await callFiles('readFile', { ...placeOf(path), encoding: 'utf8' });
  return data || '（空文件）';
}

export async function writeTextFile(args: string): Promise<string> {
  const bar = args.indexOf('|');
  if (bar < 1) throw new Error('写法是：手机写文件 路径|内容');
  const path = args.slice(0, bar);
  await callFiles('writeFile', { ...placeOf(path), data: args.slice(bar + 1), encoding: 'utf8', recursive: true });
  return `已写入 ${path}`;
}

/** Deletes a file, or a folder with all that is inside. */
export async function deleteFile(path: string): Promise<string> {
  const place = placeOf(path);
  if (/^(saf:)?[./\s]*$/.test(path)) throw new Error('没有权限：这个文件夹本身不能删除');
  const { type } = await callFiles('stat', place);
  await (type === 'directory' ? callFiles('rmdir', { ...place, recursive: true }) : callFiles('deleteFile', place));
  return `已删除 ${path}`;
}

export const countWorkspaceFiles = async () => (await entries('')).filter(({ type }) => type !== 'directory').length;
