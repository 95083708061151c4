/** Saves a text file in whatever way this device has. */
import { IS_MOBILE_DEVICE, SAVES_BY_SHARING, getNativeExportPlugin, nativeFs } from '../../platform/edition.ts';
import { MAX_DATA, nativeWriteFile } from '../../platform/phone/files.ts';
import { saveFile } from '../save-file.ts';

interface TextFile {
  name: string;
  text: string;
  /** The number of lines in the file. */
  count: number;
}

type Say = (text: string) => void;

/** A way to save the file. True when the file was saved or the user has cancelled; otherwise the next way is tried. */
type Way = (file: TextFile, say: Say) => Promise<boolean>;

declare global {
  /** Missing in some browsers. */
  var showSaveFilePicker:
    | ((options: {
        suggestedName: string;
        types: { description: string; accept: Record<string, string[]> }[];
      }) => Promise<FileSystemFileHandle>)
    | undefined;
}

/**
 * Tries the ways in turn, and the first that returns true ends the search. `download` has to be
 * last, because it returns true even when it fails.
 */
export async function saveText(file: TextFile, say: Say) {
  for (const way of [phonePicker, phoneFolders, browserPicker, shareSheet, download]) if (await way(file, say)) return;
}

const phonePicker: Way = async ({ name, text, count }, say) => {
  const phone = getNativeExportPlugin();
  // A text longer than `MAX_DATA` isn't handed to the plug-in but left to the next way.
  if (!nativeFs() || !phone?.saveText || text.length > MAX_DATA) return false;
  const { ok, reason, text: message } = await phone.saveText({ data: text, fileName: name });
  if (ok) say(`已保存到所选位置（${count} 条）`);
  else if (reason === 'cancelled') say('已取消导出');
  else say(message || '系统选择器不可用，改存固定位置…');
  // Cancelling counts as done, or the user would be offered another way right after declining. Any
  // other failure has shown a passing message and moves on.
  return ok === true || reason === 'cancelled';
};

const phoneFolders: Way = async ({ name, text, count }, say) => {
  const files = nativeFs();
  if (!files) return false;
  const write = (path: string, directory: string) => nativeWriteFile(files, { path, directory }, new Blob([text]));
  try {
    await write(`Download/${name}`, 'EXTERNAL_STORAGE');
    say(`已保存到「下载」文件夹：${name}（${count} 条）`);
    return true;
  } catch (error) {
    // The cache is the second choice, and the message says why the public folder failed. If this
    // fails too, false lets the browser's ways have their turn.
    return write(`log-exports/${name}`, 'CACHE').then(
      () => {
        say(`已导出到应用缓存：log-exports/${name}（公共下载不可写：${(error as Error).message}）`);
        return true;
      },
      () => false,
    );
  }
};

const browserPicker: Way = async ({ name, text, count }, say) => {
  // Read as a property, because the bare name would throw where the browser lacks it.
  const choosePlace = globalThis.showSaveFilePicker;
  if (!choosePlace) return false;
  const types = [{ description: '文本文件', accept: { 'text/plain': ['.txt'] } }];
  try {
    const handle = await choosePlace({ suggestedName: name, types });
    const file = await handle.createWritable();
    await file.write(text);
    // The text reaches the chosen file only on closing, so success is told after this.
    await file.close();
    say(`已保存到所选位置（${count} 条）`);
    return true;
  } catch (error) {
    return wasCancelled(error, () => say('已取消导出'));
  }
};

const shareSheet: Way = async ({ name, text }, say) => {
  // There `download` opens the sheet, right after a press.
  if (!IS_MOBILE_DEVICE || SAVES_BY_SHARING) return false;
  const files = [new File([text], name, { type: 'text/plain' })];
  try {
    // Where `canShare` is missing, the call throws a TypeError, which the `catch` turns into
    // false, so `download` follows.
    if (!navigator.canShare({ files })) return false;
    await navigator.share({ files, title: name });
    say(`已通过系统分享发出 ${name}`);
    return true;
  } catch (error) {
    return wasCancelled(error, () => say('已取消分享'));
  }
};

const download: Way = async ({ name, text, count }, say) => {
  try {
    const isSaved = await saveFile(new Blob([text], { type: 'text/plain' }), name);
    say(isSaved ? `已导出 ${name}（${count} 条）` : '已取消导出');
  } catch (error) {
    // The error's own message is shown only where saving goes through the share sheet; elsewhere
    // the user gets advice on keeping the log by hand.
    const reason = SAVES_BY_SHARING ? (error as Error).message : '当前环境不支持保存，请截图或长按复制日志';
    say(`导出失败：${reason}`);
  }
  // True after a failure as well: no way is left, and the user has been told.
  return true;
};

/**
 * Pickers and the share sheet reject with an AbortError when the user dismisses them. That is told
 * and ends the export; for other errors the false result silently passes on to the next way.
 */
function wasCancelled(error: unknown, tell: () => void): boolean {
  const isCancelled = (error as Error).name === 'AbortError';
  if (isCancelled) tell();
  return isCancelled;
}
