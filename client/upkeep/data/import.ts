/** Takes over a backup. */
import type { ImportMode } from '../../../common/protocol/backup.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { SECRETS_KEY } from '../../../common/protocol/store-keys.ts';
import { stopAllRuns } from '../../agent/run.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { stopAiReply } from '../../chat/turn/index.ts';
import { refreshMemoryCore } from '../../memory/core.ts';
import { getNativeSecretsPlugin } from '../../platform/runtime.ts';
import { holdWrites, saveNow } from '../../platform/store/index.ts';
import { takeImportedSecrets } from '../../state/settings/phone-secrets.ts';
import { showCustomModal } from '../../ui/dialogs.ts';
import { askAboutBrought } from './import-risks.ts';
import { askForData, sendBackup } from './requests.ts';

const MODES = `请选择导入方式：

**合并导入**：只覆盖备份里包含的数据（聊天记录 / 人设卡 / 记忆 / 设置 / 插件 / 技能），本机其它数据保留。

**覆盖导入**：先清空本机的聊天记录与设置，再按备份重建；备份里没有的部分不会恢复。

拿不准就用合并导入 —— 它不会删掉备份以外的数据。`;

/** Null when the user has cancelled. */
export async function chooseImportMode(title: string, note = ''): Promise<ImportMode | null> {
  const answer = await showCustomModal({
    title,
    message: note ? `${note}\n\n${MODES}` : MODES,
    confirmText: '合并导入（推荐）',
    altText: '覆盖导入',
    altValue: 'replace',
  });
  return answer === true ? 'merge' : answer === 'replace' ? answer : null;
}

/** What this page has changed and the server doesn't have yet. */
export const sendWaiting = () => Promise.all([saveNow(), refreshMemoryCore()]);

let isImporting = false;

/**
 * Resolves to true once the page has to be loaded anew, and to false when the user has changed their mind. Rejects with a
 * message for them. Unless it was true, everything is as before.
 */
export async function importBackup(backup: Blob, mode: ImportMode): Promise<boolean> {
  // Refused by the server, a second one would let this page write while the first goes on.
  if (isImporting) throw new Error('正在导入另一份备份，等它完成后再试');
  isImporting = true;
  let isDone = false;
  const notice = openNotice();
  try {
    isDone = await takeOver(backup, mode, notice);
    return isDone;
  } finally {
    isImporting = isDone;
    if (!isDone) notice.close();
  }
}

/** Whatever the user did in the page meanwhile would be lost. Without buttons, this stays until the page is loaded anew. */
function openNotice() {
  let closing = new AbortController();
  const open = () => {
    closing = new AbortController();
    void showCustomModal({
      title: '正在导入',
      message: '备份越大，用时越久。完成后页面会自动刷新，这之前请别关闭它。',
      showCancel: false,
      confirmText: '',
      signal: closing.signal,
    });
  };
  open();
  return { open, close: () => closing.abort() };
}

async function takeOver(backup: Blob, mode: ImportMode, notice: ReturnType<typeof openNotice>): Promise<boolean> {
  let question = await sendAlone(mode, backup);
  while (question) {
    notice.close();
    const decision = await askAboutBrought(question.brings);
    if (!decision) return false;
    notice.open();
    const { approvalToken } = question;
    question = await sendAlone(mode, decision === 'all' ? { consent: approvalToken } : { refusal: approvalToken });
  }
  await applyImportedSecrets(mode);
  return true;
}

/**
 * Ends what goes on in this page first, which would write over what the backup brings. The page may write again while the
 * user decides, since it can be closed meanwhile.
 */
async function sendAlone(...request: Parameters<typeof sendBackup>) {
  stopAiReply();
  stopAllRuns();
  await sendWaiting();
  const goOn = holdWrites();
  try {
    // A save may have begun meanwhile.
    await saveNow();
    const question = await sendBackup(...request);
    if (question) goOn();
    return question;
  } catch (error) {
    goOn();
    throw error;
  }
}

/** On a phone, the backup's keys go into its key store, also in place of others, and not into its files. */
async function applyImportedSecrets(mode: ImportMode) {
  const phone = getNativeSecretsPlugin();
  if (!phone) return;
  try {
    // What this page knows is from before. All values together may be more than a phone can read at once.
    const only = `${ROUTES.store}?key=${SECRETS_KEY}`;
    const stored = await (await askForData(only, { cache: 'no-store' })).json();
    const table: unknown = parseJson(stored.data?.[SECRETS_KEY] ?? '');
    if (!isRecord(table)) return;
    const left = await takeImportedSecrets(phone, table, mode);
    const text = Object.keys(left).length > 0 ? JSON.stringify(left) : null;
    const saved = await askForData(ROUTES.store, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ data: { [SECRETS_KEY]: text } }),
    });
    if (!saved.ok) throw new Error(`HTTP ${saved.status}`);
  } catch (error) {
    console.warn('[BYOK] 备份 Key 写入 Keystore 失败（下次启动重试）', error);
  }
}
