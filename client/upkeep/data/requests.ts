/** Requests to the server for the user's data as a whole. */
import {
  type ImportMode,
  type ImportReply,
  type Losses,
  type LossesReply,
  SECRETS_HEADER,
  type UploadProgress,
} from '../../../common/protocol/backup.ts';
import { type Refusal, ROUTES } from '../../../common/protocol/routes.ts';
import { STORE_CLIENT_HEADER } from '../../../common/protocol/store.ts';
import { getNativeSecretsPlugin } from '../../platform/edition.ts';
import { fetchFromServer, recordIn, type ServerRequest, unanswered } from '../../platform/server/ask.ts';
import { Store } from '../../platform/store/index.ts';
import { API_SECRET_NAMES } from '../../state/settings/index.ts';

/**
 * Asks the server without a time limit: nobody knows how long a large backup takes. Rejects with a message for the
 * user.
 */
export const askForData = (route: string, request?: ServerRequest): Promise<Response> =>
  fetchFromServer(route, { signal: null, ...request }).catch((cause: Error) => {
    throw new Error(unanswered().message, { cause });
  });

/** Reads the backup in a reply. Rejects with a message for the user. */
export async function backupIn(reply: Response): Promise<Blob> {
  if (!reply.ok) throw new Error(await failureOf(reply));
  return reply.blob().catch((cause: Error) => {
    throw new Error('备份传到一半断开了，请再试一次。', { cause });
  });
}

/** Why the server has refused: its own message, or else the status. */
async function failureOf(reply: Response): Promise<string> {
  const answer = await recordIn<Refusal>(reply).catch(() => null);
  return answer?.message || `HTTP ${reply.status}`;
}

/** The header with the phone's keys for a backup: they lie in its key store alone. Empty elsewhere. */
export async function exportSecretsHeader(): Promise<Record<string, string>> {
  const phone = getNativeSecretsPlugin();
  if (!phone) return {};
  const read = async (name: string): Promise<[string, string]> => {
    try {
      return [name, String((await phone.getSecret({ name })).value ?? '')];
    } catch (error) {
      console.warn(`[BYOK] 导出备份时读不到 ${name}，本次备份不含它`, error);
      return [name, ''];
    }
  };
  const found = (await Promise.all(API_SECRET_NAMES.map(read))).filter(([, value]) => value);
  return found.length > 0 ? { [SECRETS_HEADER]: asHeader(Object.fromEntries(found)) } : {};
}

/** Writes a value as a header, which can't carry Chinese. */
const asHeader = (value: object) =>
  JSON.stringify(value).replace(
    /[^ -~]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );

/** The ids under which backups wait on the server, so that each is sent once. */
const waiting = new WeakMap<Blob, string>();

/**
 * What "replace" would delete for good; empty when the server can't tell. Rejects with a message for the user when this
 * can't be imported.
 */
export async function findLosses(backup: Blob, signal: AbortSignal): Promise<Losses> {
  const look = { method: 'POST', headers: { ...BYTES, ...ownName() }, body: backup, signal };
  const reply = await askForData(`${ROUTES.dataLosses}?keep`, look);
  if (!reply.ok && reply.status !== 500) throw new Error(await failureOf(reply));
  const answer = await recordIn<LossesReply>(reply);
  if (answer?.backup) waiting.set(backup, answer.backup);
  return answer?.losses ?? {};
}

/** How much of the backup that this page is sending has arrived, from 0 to 1. */
export async function arrivedOf(backup: Blob): Promise<number> {
  const reply = await fetchFromServer(ROUTES.dataLosses, { headers: ownName(), cache: 'no-store' });
  return ((await recordIn<UploadProgress>(reply))?.received ?? 0) / backup.size;
}

const BYTES = { 'Content-Type': 'application/octet-stream' };
const ownName = () => ({ [STORE_CLIENT_HEADER]: Store.clientId() });

/** The server's question about a backup: what it brings to run here, and the token for the answer. */
type ImportQuestion = Required<Pick<ImportReply, 'brings' | 'approvalToken'>>;

/**
 * Sends a backup, or the user's answer about one that waits on the server. Resolves to null once everything has been taken
 * over, or else to a question. Rejects with a message for the user. Unless it was null, nothing has changed.
 */
export async function sendBackup(
  mode: ImportMode,
  sent: Blob | { consent: string } | { refusal: string },
): Promise<ImportQuestion | null> {
  const isFile = sent instanceof Blob;
  const backup = isFile && waiting.get(sent);
  const query = new URLSearchParams({ mode, ...(isFile ? backup && { backup } : sent) });
  const reply = await askForData(`${ROUTES.dataImport}?${query}`, {
    method: 'POST',
    headers: {
      ...BYTES,
      ...ownName(),
      ...(await exportSecretsHeader()),
    },
    body: isFile && !backup ? sent : null,
  });
  // The server has started anew since, or another page has sent it a backup.
  if (reply.status === 410 && isFile && waiting.delete(sent)) return sendBackup(mode, sent);
  const answer = await recordIn<ImportReply>(reply);
  if (!answer) throw new Error(`服务端返回了非 JSON 内容（HTTP ${reply.status}）`);
  const { ok, message, brings, approvalToken } = answer;
  if (brings && approvalToken) return { brings, approvalToken };
  if (ok !== true) throw new Error(message || '导入失败');
  return null;
}
