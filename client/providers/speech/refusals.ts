/** What the user reads when a service refuses to speak: its own words, or what to do where these don't say so. */
import { SERVICES, serviceAt } from '../../../common/services.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import type { Gap } from '../../base/gap.ts';
import { lookupTable } from '../../base/json.ts';
import { providerResponseError, type EgressResult } from '../../platform/egress/index.ts';
import { TTS_PROTOCOL_PRESETS } from '../../state/config/presets.ts';
import { hasSpeechEnded, speechEndNote } from './compatible.ts';

interface Advice {
  text: string;
  /** What the user has to change. */
  field?: Gap;
}

/** MiniMax's site for the rest of the world, whose keys look like those of the Chinese one. */
const ABROAD = SERVICES.minimax.sites!.find(({ keyPrefix }) => !keyPrefix)!;

/** By the codes of MiniMax and DashScope, whose words are few and in English. */
const ADVICE = lookupTable<Advice>({
  1026: { text: '这段话没有通过 MiniMax 的内容审核，所以没有朗读。' },
  1042: { text: '这段话里的表情和特殊符号太多，MiniMax 念不了。' },
  2042: { text: '这个账号不能用这个音色。请换成自己账号里的音色 ID。', field: 'voice' },
  2049: {
    text: `Key 无效。如果它是${ABROAD.name}的，请点「＋新增」→「自定义地址」，填 ${ABROAD.baseUrl}。`,
    field: 'key',
  },
  2054: {
    text: '这个账号里没有这个音色（克隆音色 7 天不用会被删除）。请换一个音色 ID，例如系统音色 male-qn-qingse。',
    field: 'voice',
  },
  2056: { text: 'Token Plan 这几个小时的用量已用完，请过一会儿再试。' },
  2061: { text: '这个 Key 的套餐不含语音。请换成按量付费的 Key（sk-api- 开头），或换含语音的套餐。', field: 'key' },
  'AllocationQuota.FreeTierOnly': { text: '免费额度已用完。要继续用，请在百炼控制台关掉「免费额度用完即停」。' },
});

/** How services list their voices when they are asked for another. */
const VOICES = /available voices: ?\[?([^[\]"\\]+)/i;

function adviceOn({ payload }: EgressResult): Advice | undefined {
  const voices = VOICES.exec(JSON.stringify(payload))?.[1];
  if (voices) return { text: `没有这个音色。可以填：${voices}`, field: 'voice' };
  return ADVICE[payload?.base_resp?.status_code ?? payload?.code];
}

/** The error for a refused request. `failed` is its text when the service gives no reason. */
export function speechRefusal(result: EgressResult, failed: string): ClientApiError {
  const refusal = providerResponseError(result, failed);
  const { text, field } = adviceOn(result) ?? {};
  if (!text) return refusal;
  const { status, words } = refusal;
  return new ClientApiError('SPEECH_REFUSED', text, { status, words, advice: text, field });
}

/** The error for a refusal at an OpenAI-compatible address, where any kind of server may answer. */
export function compatibleRefusal(result: EgressResult, baseUrl: string): ClientApiError {
  const { status } = result;
  if (hasSpeechEnded(baseUrl))
    return new ClientApiError('SPEECH_REFUSED', speechEndNote(baseUrl), { status, field: 'baseUrl' });
  const refusal = speechRefusal(result, likelyCause(status, baseUrl));
  if (refusal.code === 'SPEECH_REFUSED') return refusal;
  const { message, words, field } = refusal;
  const text = `通用 OpenAI TTS 失败（HTTP ${status}）${message && `：${message}`}`;
  // The alert has room for what the service's words mean.
  const explanation = words ? { cause: refusal } : { advice: text };
  return new ClientApiError('UPSTREAM_UNAVAILABLE', text, { status, field, ...explanation });
}

/** What is mostly wrong when a server gives no reason. */
function likelyCause(status: number, baseUrl: string): string {
  if (status === 400 || status === 422) return '多半是模型名或音色不对';
  if (status !== 404 && status !== 405) return '';
  // Some services have a template of their own, under the same name.
  const own = TTS_PROTOCOL_PRESETS.find(({ id }) => id === serviceAt(baseUrl));
  return `这个地址没有 /audio/speech 接口${own ? `，请点「＋新增」，选「${own.name}」` : ''}`;
}
