/** What the user still has to fill, to correct or to look at again before they add the provider. */
import { CHAT_API_FORMATS, isChatFormat } from '../../../state/config/formats.ts';
import { isWebAddress } from '../../pasted.ts';
import { kindRow } from '../kinds.ts';
import {
  addressOf,
  candidatesOf,
  type Draft,
  type DraftText,
  formatOf,
  keyOf,
  protocolOf,
  verdictOf,
} from './draft.ts';

const REASONS = {
  auth: '（地址连通但 Key 被拒，保存后请检查 Key）',
  empty: '（地址连通但没返回模型列表，可能是 Key 权限或地址不全）',
  rejected: '（端点连通但请求被拒，请核对地址）',
};

export function protocolStatus(draft: Draft): string {
  const address = addressOf(draft);
  const verdict = verdictOf(draft);
  if (verdict === undefined && !draft.known.has(address)) {
    return address && draft.detection?.address === address ? '正在识别…' : '填写接口地址后自动识别';
  }
  const format = formatOf(draft);
  if (!isChatFormat(format)) return '未能识别，将按「OpenAI 兼容」保存';
  return `识别为「${CHAT_API_FORMATS[format].label}」${doubtAbout(draft)}`;
}

/** Whether the service has refused the key that is in the form. */
export function isKeyRefused(draft: Draft): boolean {
  const { reason, obstacle } = verdictOf(draft) ?? {};
  const asked = draft.detection?.key;
  return reason === 'auth' && !obstacle && Boolean(asked) && asked === keyOf(draft);
}

/** What the user has to look at again, as far as the service's answer shows; else empty. */
export function doubtAbout(draft: Draft): string {
  const { reason, obstacle } = (!programGap(draft) && verdictOf(draft)) || {};
  if (obstacle) return `（${obstacle}）`;
  // Without a key, there was nothing to refuse.
  return reason && (reason !== 'auth' || draft.detection?.key) ? REASONS[reason] : '';
}

/**
 * What the user has to do before a program on their own computer offers any models. Empty if it does, and for all other
 * services.
 */
export function programGap(draft: Draft): string {
  const program = draft.service?.program;
  const verdict = verdictOf(draft);
  if (!program || verdict === undefined || candidatesOf(draft).length > 0) return '';
  return verdict
    ? `${program} 里还没有模型，请先在它那里下载一个，再点「获取模型」。`
    : `${program} 没有回应，请先启动它，再点「获取模型」。`;
}

interface DraftGap {
  field: DraftText;
  text: string;
}

/** The first field that the user has to fill or to correct before the provider can be added. */
export function findGap(draft: Draft): DraftGap | null {
  // With a right key, the service would tell its models.
  const gap = findEntryGap(draft) ?? findKeyGap(draft);
  if (gap || draft.model.trim()) return gap;
  return { field: 'model', text: programGap(draft) || `请填写模型名${doubtAbout(draft)}` };
}

/** What is wrong with the key, in short: below its field stands what to do. */
function findKeyGap(draft: Draft): DraftGap | null {
  const wayOut = draft.model.trim() && '。想先这样保存，就再点一次';
  if (lacksKey(draft)) return { field: 'key', text: `还没有填 Key${wayOut}` };
  if (!isKeyRefused(draft)) return null;
  return { field: 'key', text: `服务商不认这个 Key${wayOut}` };
}

/** Whether the provider couldn't be asked for want of a key. */
export function lacksKey(draft: Draft): boolean {
  const { kind, name, model } = draft;
  const provider = { id: '', name, model, apiFormat: protocolOf(draft), baseUrl: addressOf(draft) };
  return !keyOf(draft) && kindRow(kind).gap(provider) === 'key';
}

/** The first gap in what only the user can know. */
export function findEntryGap(draft: Draft): DraftGap | null {
  const address = addressOf(draft);
  if (!draft.name.trim()) return { field: 'name', text: '请填写名称' };
  if (!draft.service?.fixed) {
    if (!address) return { field: 'url', text: '请填写接口地址' };
    if (!isWebAddress(address)) return { field: 'url', text: '接口地址不完整，应类似 https://api.example.com/v1' };
  }
  return null;
}
