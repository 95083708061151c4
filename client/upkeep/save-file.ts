/** Saves files that the page has made or fetched. */
import { SAVES_BY_SHARING } from '../platform/edition.ts';
import { showCustomConfirm } from '../ui/dialogs.ts';

/** How long the file stays available. Some browsers begin to read it only a while after the click. */
const KEPT_MS = 10_000;

/**
 * Saves a file where the browser puts downloads, or else where the user chooses. Resolves with false when they have
 * cancelled it. Rejects with a message for them.
 */
export async function saveFile(content: Blob, name: string): Promise<boolean> {
  if (SAVES_BY_SHARING) return shareFile(content, name);
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(link.href), KEPT_MS);
  return true;
}

/**
 * Hands a file to the share sheet. That opens only right after a press, and the one by which the user asked for the file
 * may be long ago.
 */
async function shareFile(content: Blob, name: string): Promise<boolean> {
  const files = [new File([content], name, { type: content.type })];
  if (!navigator.canShare?.({ files }))
    throw new Error('从主屏幕打开的页面存不了这个文件。请用 Safari 打开同一个地址，再导出一次。');
  const options = { plain: true, confirmText: '保存文件' };
  const message = `${name}\n\n点「保存文件」，再选「存储到“文件”」或要发给的应用。`;
  if (!(await showCustomConfirm(message, '文件准备好了', options))) return false;
  try {
    await navigator.share({ files });
    return true;
  } catch (error) {
    if ((error as Error).name === 'AbortError') return false;
    throw new Error('系统没有接收这个文件。请用 Safari 打开同一个地址，再导出一次。', { cause: error });
  }
}
