/** Finds out the protocol of the new provider: by its address, and for chat by asking the service. */
import { isVendorUrl } from '../../../base/addresses.ts';
import { detectChatProtocolForCreate } from '../../../providers/models/detect-protocol.ts';
import { CHAT_API_FORMATS, DEFAULT_CHAT_FORMAT, isChatFormat } from '../../../state/config/formats.ts';
import { isWebAddress } from '../address.ts';
import { kindRow } from '../kinds.ts';
import {
  addressOf,
  changeDraft,
  currentDraft,
  draftChanged,
  keyOf,
  type Draft,
  type DraftText,
  type Detection,
} from './draft.ts';

const TYPING_PAUSE_MS = 420;

/** Only the vendor's own domains. A relay with "minimax" in its address would otherwise be added with the vendor's fixed address, which would get its key. */
const MINIMAX_HOST = /^https?:\/\/([^/]+\.)?minimaxi?\.[a-z]+(?=[:/]|$)/i;

function detectTtsProtocolByHost(address: string): string {
  if (isVendorUrl('mimo', address)) return 'mimo';
  if (MINIMAX_HOST.test(address)) return 'minimax';
  return isVendorUrl('dashscope', address) ? 'dashscope' : 'openai-tts';
}

const detectAsrProtocolByHost = (address: string) => (isVendorUrl('dashscope', address) ? 'aliyun' : 'mimo');

export function protocolOf(draft: Draft): string {
  const { kind, service } = draft;
  if (service?.fixed) return service.protocol;
  if (kind === 'chat') return formatOf(draft) || DEFAULT_CHAT_FORMAT;
  if (kind === 'tts') return detectTtsProtocolByHost(addressOf(draft));
  if (kind === 'asr') return detectAsrProtocolByHost(addressOf(draft));
  return kindRow(kind).templates[0]!.id;
}

/** A refused key says nothing about the format, so a format that is known for the address comes first. */
function formatOf(draft: Draft): string {
  return draft.known.get(addressOf(draft))?.format ?? verdictOf(draft)?.id ?? draft.service?.protocol ?? '';
}

const verdictOf = (draft: Draft) =>
  draft.detection?.address === addressOf(draft) ? draft.detection.verdict : undefined;

let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Takes what was typed, and starts the detection when the typing pauses. It doesn't start while the
 * address is being typed: a half-typed URL may be another host, which would get the key.
 */
export function modelAddInput(field: DraftText, text: string, isPasted = false) {
  changeDraft(field === 'url' ? { url: text, isAddressComplete: isPasted } : { [field]: text });
  if (field !== 'url' && field !== 'key') return;
  clearTimeout(timer);
  timer = setTimeout(() => {
    const draft = currentDraft();
    if (draft?.isAddressComplete) void runModelAddDetect(draft);
  }, TYPING_PAUSE_MS);
}

/** The user has finished typing the address. The field now shows the URL that was made of it. */
export function settleAddress(draft: Draft) {
  const address = addressOf(draft);
  changeDraft({ isAddressComplete: true, url: isWebAddress(address) ? address : draft.url });
  void runModelAddDetect(draft);
}

/** Completes when the service has answered for the current address and key. */
export function runModelAddDetect(draft: Draft): Promise<void> {
  clearTimeout(timer);
  const address = addressOf(draft);
  const key = keyOf(draft);
  if (draft.kind !== 'chat' || !isWebAddress(address)) return Promise.resolve();
  const last = draft.detection;
  // A detection without a result is repeated, unless the format is known by now.
  const isSettled = last?.verdict !== null || formatOf(draft) !== '';
  if (last?.address === address && last.key === key && isSettled) return last.done;

  // The result for the last key holds until the answer comes.
  const detection: Detection = { address, key, verdict: verdictOf(draft) ?? undefined, done: Promise.resolve() };
  draft.detection = detection;
  draftChanged.call();
  detection.done = detectChatProtocolForCreate(address, key).then((verdict) => {
    if (draft.detection !== detection) return;
    detection.verdict = verdict;
    if (verdict?.models) draft.known.set(address, { format: verdict.id, models: verdict.models });
    draftChanged.call();
  });
  return detection.done;
}

const REASONS = {
  auth: '（地址连通但 Key 被拒，保存后请检查 Key）',
  empty: '（地址连通但没返回模型列表，可能是 Key 权限或地址不全）',
  rejected: '（端点连通但请求被拒，请核对地址）',
  version: '（地址少了版本段，请在末尾加上 /v1）',
};

export function protocolStatus(draft: Draft): string {
  const address = addressOf(draft);
  const verdict = verdictOf(draft);
  if (verdict === undefined && !draft.known.has(address)) {
    return address && draft.detection?.address === address ? '正在识别…' : '填写接口地址后自动识别';
  }
  const format = formatOf(draft);
  if (!isChatFormat(format)) return '未能识别，将按「OpenAI 兼容」保存';
  // Without a key, the service can't have refused it.
  const reason = verdict?.reason === 'auth' && !draft.detection?.key ? undefined : verdict?.reason;
  return `识别为「${CHAT_API_FORMATS[format].label}」${reason ? REASONS[reason] : ''}`;
}
