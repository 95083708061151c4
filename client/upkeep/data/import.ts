/** Puts a backup in the place of the user's data, or beside them. */
import type { BroughtByBackup, ImportMode } from '../../../common/protocol/backup.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { SECRETS_KEY } from '../../../common/protocol/store-keys.ts';
import { stopAllRuns } from '../../agent/run.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { stopAiReply } from '../../chat/turn/turn.ts';
import { refreshMemoryCore } from '../../memory/core.ts';
import { getNativeSecretsPlugin } from '../../platform/edition.ts';
import { holdWrites, saveNow } from '../../platform/store/index.ts';
import { noteKeysImport, takeImportedSecrets } from '../../state/settings/phone-secrets.ts';
import { askForData, sendBackup } from './requests.ts';

/** Sends what this page has changed and the server doesn't have yet. */
export const sendWaiting = () => Promise.all([saveNow(), refreshMemoryCore()]);

/**
 * What the user lets a backup bring, when some of it would run on this computer or allow the persona more there. Null
 * imports nothing.
 */
export type Decision = 'all' | 'rest' | null;

let isImporting = false;

/**
 * Imports a backup. Completes with whether the page has to be loaded anew. If it hasn't, or after an error, everything
 * is as before.
 */
export async function takeOver(
  backup: Blob,
  mode: ImportMode,
  decide: (brought: BroughtByBackup) => Promise<Decision>,
): Promise<boolean> {
  // The server would refuse a second import, and its end would let this page write while the first goes on.
  if (isImporting) throw new Error('正在导入另一份备份，等它完成后再试');
  isImporting = true;
  let isDone = false;
  if (getNativeSecretsPlugin()) noteKeysImport(mode);
  try {
    let question = await sendAlone(mode, backup);
    while (question) {
      const decision = await decide(question.brings);
      if (!decision) return false;
      const { approvalToken } = question;
      question = await sendAlone(mode, decision === 'all' ? { consent: approvalToken } : { refusal: approvalToken });
    }
    await applyImportedSecrets(mode);
    isDone = true;
    return true;
  } finally {
    isImporting = isDone;
    if (!isDone) noteKeysImport(null);
  }
}

/**
 * Sends a backup after ending what goes on in this page, which would write over what the backup brings. The page may
 * write again while the user decides, since it can be closed meanwhile.
 */
async function sendAlone(...request: Parameters<typeof sendBackup>) {
  stopAiReply();
  stopAllRuns();
  await sendWaiting();
  const goOn = await holdWrites();
  try {
    // A save may have begun while the page was ending its work.
    await saveNow();
    const question = await sendBackup(...request);
    if (question) goOn();
    return question;
  } catch (error) {
    goOn();
    throw error;
  }
}

/** On a phone, puts the backup's keys into the phone's key store, also in place of others, and not into files. */
async function applyImportedSecrets(mode: ImportMode) {
  const phone = getNativeSecretsPlugin();
  if (!phone) return;
  try {
    // This page only knows the values from before the import. All values together may be more than a phone can read at
    // once.
    const only = `${ROUTES.store}?key=${SECRETS_KEY}`;
    const stored = await (await askForData(only, { cache: 'no-store' })).json();
    const table: unknown = parseJson(stored.data?.[SECRETS_KEY] ?? '');
    if (!isRecord(table)) return noteKeysImport(null);
    const left = await takeImportedSecrets(phone, table, mode);
    const text = Object.keys(left).length > 0 ? JSON.stringify(left) : null;
    const saved = await askForData(ROUTES.store, {
      json: { data: { [SECRETS_KEY]: text } },
    });
    if (!saved.ok) throw new Error(`HTTP ${saved.status}`);
    noteKeysImport(null);
  } catch (error) {
    console.warn('[BYOK] 备份 Key 写入 Keystore 失败（下次启动重试）', error);
  }
}
