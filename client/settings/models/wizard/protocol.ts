/** Which protocol a service will be added with. The person isn't asked: the address tells, and in a chat the service itself. */
import { detectChatProtocolForCreate } from '../../../chat/models/detect-protocol.ts';
import { belongsTo } from '../../../chat/models/vendor.ts';
import { CHAT_API_FORMATS, DEFAULT_CHAT_FORMAT, isChatFormat } from '../../../state/config/formats.ts';
import { kindRow } from '../kinds.ts';
import { isWebAddress } from '../address.ts';
import {
  addressOf,
  changeDraft,
  currentDraft,
  draftChanged,
  keyOf,
  type Draft,
  type DraftText,
  type Question,
} from './draft.ts';

const TYPING_PAUSE_MS = 420;

/** The vendor's own domains. A relay with its name in the address mustn't lose its key to the vendor, whose address is fixed. */
const MINIMAX_HOST = /^https?:\/\/([^/]+\.)?minimaxi?\.[a-z]+(?=[:/]|$)/i;

export function detectTtsProtocolByHost(address: string): string {
  if (belongsTo('mimo', address)) return 'mimo';
  if (MINIMAX_HOST.test(address)) return 'minimax';
  return belongsTo('dashscope', address) ? 'dashscope' : 'openai-tts';
}

export const detectAsrProtocolByHost = (address: string) => (belongsTo('dashscope', address) ? 'aliyun' : 'mimo');

export function protocolOf(draft: Draft): string {
  const { kind, service } = draft;
  if (service?.fixed) return service.protocol;
  if (kind === 'chat') return formatOf(draft) || DEFAULT_CHAT_FORMAT;
  if (kind === 'tts') return detectTtsProtocolByHost(addressOf(draft));
  if (kind === 'asr') return detectAsrProtocolByHost(addressOf(draft));
  return kindRow(kind).templates[0]!.id;
}

/** A service that refuses has proved nothing about an address whose format is known. */
function formatOf(draft: Draft): string {
  return draft.known.get(addressOf(draft))?.format ?? verdictOf(draft)?.id ?? draft.service?.protocol ?? '';
}

const verdictOf = (draft: Draft) => (draft.question?.address === addressOf(draft) ? draft.question.verdict : undefined);

let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Takes what was typed. The service is asked when the typing pauses, but not while the address is
 * being written letter by letter: half of it may be somebody else's, who would be given the key.
 */
export function modelAddInput(field: DraftText, text: string, isPasted = false) {
  changeDraft(field === 'url' ? { url: text, isAddressWhole: isPasted } : { [field]: text });
  if (field !== 'url' && field !== 'key') return;
  clearTimeout(timer);
  timer = setTimeout(() => {
    const draft = currentDraft();
    if (draft?.isAddressWhole) void runModelAddDetect(draft);
  }, TYPING_PAUSE_MS);
}

/** The person has finished with the address, and sees it as it was understood. */
export function settleAddress(draft: Draft) {
  const address = addressOf(draft);
  changeDraft({ isAddressWhole: true, url: isWebAddress(address) ? address : draft.url });
  void runModelAddDetect(draft);
}

/** Completes when the service has answered for the address and the key as they are now. */
export function runModelAddDetect(draft: Draft): Promise<void> {
  clearTimeout(timer);
  const address = addressOf(draft);
  const key = keyOf(draft);
  if (draft.kind !== 'chat' || !isWebAddress(address)) return Promise.resolve();
  const last = draft.question;
  // A service that told nothing may do so now, if that still matters.
  const isSettled = last?.verdict !== null || formatOf(draft) !== '';
  if (last?.address === address && last.key === key && isSettled) return last.answered;

  // Until the answer comes, what was found with another key holds.
  const question: Question = { address, key, verdict: verdictOf(draft) ?? undefined, answered: Promise.resolve() };
  draft.question = question;
  draftChanged.call();
  question.answered = detectChatProtocolForCreate(address, key).then((verdict) => {
    if (draft.question !== question) return;
    question.verdict = verdict;
    if (verdict?.models) draft.known.set(address, { format: verdict.id, models: verdict.models });
    draftChanged.call();
  });
  return question.answered;
}

const REASONS = {
  auth: '（地址连通但 Key 被拒，保存后请检查 Key）',
  empty: '（地址连通但没返回模型列表，可能是 Key 权限或地址不全）',
  rejected: '（端点连通但请求被拒，请核对地址）',
};

export function protocolStatus(draft: Draft): string {
  const address = addressOf(draft);
  const verdict = verdictOf(draft);
  if (verdict === undefined && !draft.known.has(address)) {
    return address && draft.question?.address === address ? '正在识别…' : '填写接口地址后自动识别';
  }
  const format = formatOf(draft);
  if (!isChatFormat(format)) return '未能识别，将按「OpenAI 兼容」保存';
  // Without a key there was none to refuse.
  const reason = verdict?.reason === 'auth' && !draft.question?.key ? undefined : verdict?.reason;
  return `识别为「${CHAT_API_FORMATS[format].label}」${reason ? REASONS[reason] : ''}`;
}
