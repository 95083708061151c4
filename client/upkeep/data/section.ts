/** The user's data in the advanced settings. */
import type { DataCounts, DataInfo } from '../../../common/protocol/backup.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { nativeFs } from '../../platform/edition.ts';
import { keepUpToDate } from '../../settings/frame/sections.ts';
import { byId } from '../../ui/elements.ts';
import { onFileChosen } from '../../ui/file-input.ts';
import { addressOpening } from '../../ui/open-address.ts';
import { hintLine } from '../../ui/outcome.ts';
import { draw, html } from '../../ui/template.ts';
import { exportBackup } from './export.ts';
import { chooseImportMode, importBackup } from './import-dialogs.ts';
import { chooseBackupOnPhone } from './phone-files.ts';
import { askForData } from './requests.ts';

/** Tells the user what came of the last export or import. */
const setDataHint = hintLine(byId('dataActionHint'));

const say = (text: string) => setDataHint(text);
/**
 * Returns a handler for a rejection; `what` is put before the error's message and may be empty
 * when that says enough.
 */
const sayFailure = (what: string) => (error: Error) => setDataHint(what + error.message, 'danger');

export function startDataSection() {
  draw(byId('dataStatusBox'), '读取中…');
  const file = byId<HTMLInputElement>('dataImportFile');
  byId('dataExportBtn').addEventListener('click', () => {
    say('导出中…');
    // The same `say` shows the progress and then the text with which the export resolves.
    void exportBackup(say).then(say, sayFailure('导出失败：'));
  });
  byId('dataImportBtn').addEventListener('click', async () => {
    const files = nativeFs();
    try {
      // Null both off the phone and when the user leaves the number empty or no backup is found;
      // either way the system's file chooser opens.
      const backup = files && (await chooseBackupOnPhone(files));
      if (backup) await importFile(backup);
      else file.click();
    } catch (error) {
      sayFailure('')(error as Error);
    }
  });
  onFileChosen(file, (backup) => void importFile(backup));
  keepUpToDate(byId('dataStatusBox'), refreshDataSettings);
}

/**
 * Both ways of choosing a file end here. Failures are caught and shown inside, so callers needn't
 * wait for the result or handle a rejection.
 */
async function importFile(backup: Blob) {
  say('读取备份…');
  try {
    const mode = await chooseImportMode('导入备份', backup);
    if (mode) say('导入中…');
    // Closing the choice of a mode and giving up later in `importBackup` both end as cancelled;
    // the page reloads just when the import reports success.
    if (mode && (await importBackup(backup, mode))) reloadPage();
    else say('已取消');
  } catch (error) {
    // A message of the server's stands alone; that of a lost connection needs some words before it.
    sayFailure((error as Error).cause ? '导入失败：' : '')(error as Error);
  }
}

/** Loads the page anew after an import: all that it shows is from before. */
export function reloadPage() {
  say('导入完成，正在刷新…');
  addressOpening.call();
  location.reload();
}

/**
 * Each failure replaces the statistics with its reason and returns before the LAN controls are
 * shown. Once visible they stay so, since a later failure doesn't hide them again.
 */
async function refreshDataSettings() {
  const box = byId('dataStatusBox');
  try {
    const reply = await askForData(ROUTES.dataInfo);
    if (reply.status === 401) return draw(box, '需要重新登录后才能读取数据统计。');
    if (!reply.ok) return draw(box, `读取数据统计失败（HTTP ${reply.status}），请稍后重试。`);
    const info = (await reply.json()) as DataInfo;
    // A reply with a good status can still carry a refusal in its body.
    if (!info.ok) return draw(box, `读取数据统计失败：${info.message || '服务端未返回统计'}`);
    draw(box, statistics(info));
    for (const id of ['lanShareOpenBtn', 'lanShareReceiveBtn', 'lanShareHintLine'])
      byId(id).classList.remove('invisible');
  } catch (error) {
    draw(box, `读取数据统计失败：${(error as Error).message}`);
  }
}

/**
 * The order here is the order on the page, and a new row is enough to show another count.
 */
const COUNTED: readonly [keyof DataCounts, label: string, unit: string][] = [
  ['characters', '人设卡', '张'],
  ['conversations', '对话', '个'],
  ['memoryEntries', '记忆', '条'],
  ['mods', '插件', '个'],
  ['skills', '技能', '个'],
];

/**
 * A count that the server doesn't send appears as 0. The dot stands before each item but the
 * first, as in 人设卡 3 张 · 对话 5 个.
 */
const statistics = ({ dir, counts }: DataInfo) =>
  html`数据位置：<code>${dir || 'data'}</code><br />${COUNTED.map(
    ([name, label, unit], index) =>
      html`${index > 0 ? ' · ' : ''}<span class="whitespace-nowrap">${label} <strong>${counts?.[name] ?? 0}</strong> ${unit}</span>`,
  )}`;
