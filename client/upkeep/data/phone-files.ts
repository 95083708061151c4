/** Backups in the phone's own files, where they lie when the user hasn't chosen a place. */
import { fromBase64 } from '../../base/base64.ts';
import { documents } from '../../platform/phone/files.ts';
import type { FilePlace, OstrelFilesPlugin } from '../../platform/phone/shell.ts';
import { showCustomModal } from '../../ui/dialogs.ts';

const BACKUP_FILE = /^didevurude-backup-.*\.(zip|json)$/i;
const LISTED = 8;

/**
 * Lets the user choose a backup among the phone's documents. Null when there is none, or when they would rather look
 * elsewhere. Rejects with a message for them.
 */
export async function chooseBackupOnPhone(files: OstrelFilesPlugin): Promise<Blob | null> {
  const directory = documents(files);
  const folder = await files.readdir({ path: '', directory }).catch(() => ({ files: [] }));
  const names = folder.files.map(({ name }) => name).filter((name) => BACKUP_FILE.test(name));
  // The newest backup comes first.
  names.sort().reverse();
  if (names.length === 0) return null;

  const listed = names.slice(0, LISTED).map((name, index) => `${index + 1}. ${name}`);
  const more = names.length > LISTED ? `\n…还有 ${names.length - LISTED} 个` : '';
  const answer = await showCustomModal({
    title: '从手机里选择备份',
    message: `文档目录里找到 ${names.length} 个备份（最新的在最前）：\n\n${listed.join('\n')}${more}\n\n输入序号导入；留空则改用系统文件选择器。`,
    input: true,
    defaultValue: '1',
    placeholder: '序号，如 1',
  });
  const chosen = typeof answer === 'string' ? answer.trim() : '';
  if (!chosen) return null;
  const name = names[Number(chosen) - 1];
  if (!name) throw new Error('序号无效');
  return read(files, { path: name, directory });
}

async function read(files: OstrelFilesPlugin, place: FilePlace): Promise<Blob> {
  const { data } = await files.readFile(place).catch((error: Error) => {
    throw new Error(`读取备份失败：${error.message}`, { cause: error });
  });
  if (!data) throw new Error('读不到文件内容');
  const bytes = fromBase64(data);
  if (!bytes) throw new Error('读取备份失败：内容不完整');
  return new Blob([bytes]);
}
