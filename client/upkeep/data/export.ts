/** Saves a backup where the user wants it. Each function returns what the user should read. */
import { backupName } from '../../../common/backup.ts';
import { BACKUP_NAME_HEADER } from '../../../common/protocol/backup.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { toBase64 } from '../../base/base64.ts';
import { HAS_DOWNLOADS, getNativeExportPlugin, nativeFs } from '../../platform/edition.ts';
import { documents, nativeWriteFile } from '../../platform/phone/files.ts';
import type { OstrelExportPlugin } from '../../platform/phone/shell.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { saveFile } from '../save-file.ts';
import { sendWaiting } from './import.ts';
import { askForData, backupIn, exportSecretsHeader } from './requests.ts';

/** Shows the user how the export goes. */
type Say = (text: string) => void;

/** Exports everything as a backup. Rejects with what went wrong, for the user. */
export async function exportBackup(say: Say): Promise<string> {
  // Changes that this page hasn't sent yet have to reach the server first, or the backup would
  // lack them.
  await sendWaiting();
  const reply = await askForData(ROUTES.dataExport, { headers: await exportSecretsHeader() });
  const backup = await backupIn(reply);
  // This comes before the two ways of saving part, so that neither leaves the user with an empty
  // file that looks like a backup.
  if (backup.size === 0)
    throw new Error(
      HAS_DOWNLOADS ? '服务端返回了空内容。若装了迅雷/FDM，请先关掉它的浏览器扩展再试。' : '服务端返回空内容',
    );
  if (!HAS_DOWNLOADS) return saveOnPhone(backup, say);
  const name = nameIn(reply.headers);
  // A falsy result means that the user has called it off, which is told as an outcome and not
  // thrown as an error.
  if (!(await saveFile(backup, name))) return '已取消导出';
  return `已导出：${name}（${inKb(backup)}）`;
}

/**
 * Rounds to whole units: 1536 bytes become 2 KB, and fewer than 512 bytes become 0 KB.
 */
const inKb = ({ size }: Blob) => `${Math.round(size / 1024)} KB`;

/**
 * Prefers the server's own header, then the usual one, then a name made here. With || an empty
 * header counts as a missing one.
 */
function nameIn(headers: Headers): string {
  // The match skips an opening quote and ends before the next quote or semicolon: from attachment;
  // filename="a b.zip"; x=1 it takes a b.zip. Without a match, usual stays undefined.
  const [, usual] = /filename="?([^";]+)/i.exec(headers.get('Content-Disposition') ?? '') ?? [];
  return headers.get(BACKUP_NAME_HEADER) || usual || backupName();
}

const HOW_ON = '传到电脑后，在网页版的「我的数据 → 导入备份」里可以直接还原。';

/**
 * Tries the system's picker first. A chosen place gets the backup, a cancelled choice ends the
 * export, and any other answer leads on to the documents folder. Once writing to a chosen place
 * has begun, a failure rejects and doesn't lead to that folder.
 */
async function saveOnPhone(backup: Blob, say: Say): Promise<string> {
  const name = backupName();
  const saved = `${name}\n\n大小 ${inKb(backup)}。`;
  const picker = getNativeExportPlugin();
  if (picker?.beginBinary) {
    const chosen = await picker.beginBinary({ fileName: name, mimeType: 'application/zip' });
    if (chosen.ok && chosen.handle) {
      await saveAtPlace(picker, chosen.handle, backup, say);
      // The dialog isn't awaited, so the export completes while it is still open.
      void showCustomAlert(`备份已保存到你选择的位置：\n\n${saved}\n\n${HOW_ON}`, '导出完成');
      return `已导出：${name}（${inKb(backup)}）`;
    }
    if (chosen.reason === 'cancelled') return '已取消导出';
    say(chosen.text || '系统选择器不可用，改存固定位置…');
  }
  const files = nativeFs();
  if (!files) throw new Error('文件系统插件不可用');
  await nativeWriteFile(files, { path: name, directory: documents(files) }, backup);
  const where = '用系统「文件管理」进 文档 / Documents 就能看到它。';
  void showCustomAlert(`备份已保存到手机的**文档目录**：\n\n${saved}\n\n${where}${HOW_ON}`, '导出完成');
  return `已导出：${name}（${inKb(backup)}）`;
}

async function saveAtPlace(picker: OstrelExportPlugin, handle: string, backup: Blob, say: Say) {
  try {
    // For 1,310,720 bytes, which are two and a half chunks, the user reads 40%, 80% and 100%.
    await appendInChunks(picker, handle, backup, (sent) => say(`导出中… ${Math.round((sent / backup.size) * 100)}%`));
    // The file counts as saved only once this is confirmed. A refusal throws inside the try, so
    // the handle is given up as after a failed chunk.
    const done = await picker.finishBinary({ handle });
    if (!done?.ok) throw new Error(done?.text || '保存未完成');
  } catch (error) {
    // Without this, the phone would keep half a file open.
    await picker.abortBinary({ handle }).catch(() => {});
    // A failure to abort is swallowed above, so the user reads the first error, which says what
    // went wrong.
    throw error;
  }
}

/** The largest piece that the phone's bridge takes at once. */
const BACKUP_CHUNK_BYTES = 512 * 1024;

/**
 * Sends the pieces strictly one after another. Each is awaited before the next is read, which
 * keeps the bytes in order and avoids turning the whole backup into Base64 at once.
 */
async function appendInChunks(
  picker: OstrelExportPlugin,
  handle: string,
  backup: Blob,
  progress: (sent: number) => void,
) {
  for (let at = 0; at < backup.size; at += BACKUP_CHUNK_BYTES) {
    const chunk = backup.slice(at, at + BACKUP_CHUNK_BYTES);
    const reply = await picker.appendBinary({ handle, data: toBase64(new Uint8Array(await chunk.arrayBuffer())) });
    if (!reply?.ok) throw new Error(reply?.text || '写入失败');
    // The last piece may be shorter than the others, so its real size is added and the progress
    // ends at exactly 100%.
    progress(at + chunk.size);
  }
}
