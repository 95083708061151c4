/** The connection tests of providers. Each sends one small, real request. */
import { isLocalAddress } from '../../../common/local-address.ts';
import { CAUSES } from '../../base/errors/causes.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { CONTEXT_TOO_SMALL } from '../../base/errors/presentation.ts';
import { inferApiErrorCode } from '../../base/errors/reply-errors.ts';
import { extractProviderErrorMessage } from '../../base/errors/reply-words.ts';
import { asText } from '../../base/json.ts';
import { buildRoleplayMessages } from '../../chat/prompt/layouts.ts';
import { isPromptCut } from '../../chat/roleplay/context-size.ts';
import { withoutTagsAndScenes } from '../../chat/roleplay/reply-tags.ts';
import type { EgressResult } from '../../platform/egress/index.ts';
import { callEmbeddingAPI } from '../../providers/auxiliary/embedding.ts';
import { callRerankAPI } from '../../providers/auxiliary/rerank.ts';
import { callChatAPI } from '../../providers/call-chat.ts';
import { reachedOutputLimit } from '../../providers/chat/reply.ts';
import { chatProviderToSettings } from '../../providers/models/pairs.ts';
import {
  ASR_TARGET_SAMPLE_RATE,
  asrTarget,
  isAsrNoWordsError,
  isAsrRefusal,
  isStreamingAsrModel,
  sendRecording,
  type AsrTarget,
} from '../../providers/speech/input.ts';
import { ttsGap, ttsProviderSettings } from '../../providers/speech/output-settings.ts';
import { generateTtsAudio, requestMinimaxAudio } from '../../providers/speech/output.ts';
import { float32ToWavBase64 } from '../../providers/speech/wav.ts';
import { freshReplyInfo, type RequestMessage } from '../../providers/types.ts';
import type { ProviderProfile } from '../../state/records.ts';
import type { ModelKind } from './kinds.ts';

/** An outcome with a title is shown in a dialog, one without it below the button. */
interface TestResult {
  /**
   * False isn't the only sign of failure. A missing key, for example, is thrown as a
   * `ClientApiError`, so callers have to deal with both.
   */
  ok: boolean;
  title?: string;
  text: string;
}

const STORY = '夸父追日的故事';
/**
 * The first text tells the story, the second is about the weather and the third only touches the
 * subject, which gives the service something to rank. The order that comes back isn't checked.
 */
const DOCUMENTS = [
  '夸父追着太阳跑，渴得喝干了黄河与渭水，最后倒在路上，手杖化成了桃林。',
  '今天午后有小雨，出门记得带伞。',
  '古人常借神话说人的志向与执着。',
];

/**
 * Chat has no entry because its test needs the model as a second argument. The speech tests are
 * function declarations further down, which are hoisted and so can be named here already.
 */
export const TEST_CONNECTION: Readonly<
  Record<Exclude<ModelKind, 'chat'>, (provider: ProviderProfile) => Promise<TestResult>>
> = {
  asr: testSpeechInput,

  tts: testSpeechOutput,

  // Only the id is passed on, so the call works with the stored settings of that provider. An edit
  // has to be saved before the test can cover it. The same goes for `rerank`.
  async embedding({ id }) {
    const { embeddings, dims, model } = await callEmbeddingAPI('连接测试', { providerId: id });
    return {
      ok: true,
      title: '嵌入连接正常',
      text: `嵌入可用：返回 ${embeddings.length} 条向量，维度 ${dims}（模型 ${model}）。`,
    };
  },

  async rerank({ id }) {
    const { results, model } = await callRerankAPI(STORY, DOCUMENTS, { providerId: id });
    // Relies on a list that has at least one result and begins with the most relevant one.
    const score = results[0]!.relevanceScore.toFixed(3);
    return {
      ok: true,
      title: '重排序连接正常',
      text: `重排序可用：返回 ${results.length} 条结果，最高相关度 ${score}（模型 ${model}）。`,
    };
  },
};

const ASKS_FOR_OK = '只回复 OK';
const SHORT_TEST: RequestMessage[] = [
  { role: 'system', content: '这是连接测试。' },
  { role: 'user', content: ASKS_FOR_OK },
];

/**
 * Tests a chat model. One on the user's own machine, where it costs nothing, gets what it will have to read before each
 * reply: its context may be too small. It then also has the first message's prompt in its memory.
 */
export async function testChatModel(provider: ProviderProfile, model: string): Promise<TestResult> {
  // An address of nothing but spaces counts as empty. It is refused before any request is built.
  if (!provider.baseUrl.trim()) throw new ClientApiError('APP_BAD_URL', '请先填写 API Base URL');
  const target = chatProviderToSettings(provider, model);
  const messages = isLocalAddress(target.baseUrl)
    ? buildRoleplayMessages(ASKS_FOR_OK, { model: target, conversation: null })
    : SHORT_TEST;
  // `callChatAPI` fills this in while it runs, and may have done so even when it throws. The two
  // checks below are therefore functions: as plain values they would be worked out before there is
  // anything to read.
  const replyInfo = freshReplyInfo();
  const isCut = () => isPromptCut(target, messages, replyInfo.promptTokens);
  // Some models think for longer than this, which is an answer, too.
  const hasSpentAll = () => reachedOutputLimit(replyInfo.finishReason);
  // An error is swallowed only if the reply's record explains it by a cut prompt or a spent limit.
  // A model that uses up all 256 tokens on thinking thus ends with an empty reply, not with a
  // failure.
  const reply = await callChatAPI(messages, { maxTokens: 256, temperature: 0, replyInfo }, target).catch((error) => {
    if (isCut() || hasSpentAll()) return '';
    throw error;
  });
  // This comes before any look at the reply, since a model may well answer a prompt of which it
  // saw only a part.
  if (isCut()) return { ok: false, title: CONTEXT_TOO_SMALL.title, text: CONTEXT_TOO_SMALL.message };
  if (!reply.trim() && !hasSpentAll()) throw new ClientApiError('UPSTREAM_UNAVAILABLE', '对话接口返回了空内容');
  // If nothing is left without tags and scenes, the raw reply is shown. If that is empty as well,
  // which only a spent limit allows here, the message ends after the model's name.
  const words = withoutTagsAndScenes(reply) || reply.trim();
  return { ok: true, title: '对话连接正常', text: `模型「${model}」连接成功${words && `，返回：${words}`}` };
}

/** Tests speech output with a few words. */
async function testSpeechOutput(provider: ProviderProfile): Promise<TestResult> {
  const isMinimax = provider.apiFormat === 'minimax';
  // The audio itself isn't looked at here. Both calls report failure by throwing, so reaching the
  // lines below means success.
  if (isMinimax) await testMinimax(provider);
  else await generateTtsAudio('你好，这是语音连接测试。', provider);
  const tested = isMinimax ? 'Key、模型与音色 ID ' : 'Key、模型与音色';
  return {
    ok: true,
    title: '语音连接正常',
    text: `${provider.name || '这家服务'} 已成功返回测试音频，${tested}可以使用。`,
  };
}

async function testMinimax(provider: ProviderProfile) {
  const gap = ttsGap(provider);
  if (gap === 'key') throw new ClientApiError('APP_KEY_MISSING', '请先填写 MiniMax API Key');
  // The key has been ruled out above, so whatever gap remains is put down to the voice. It travels
  // with the error as `gap`.
  if (gap) throw new ClientApiError('BAD_REQUEST', '请先填写自己的 MiniMax 音色 ID', { gap });
  // The fixed values stand after the spread so that they win over the user's own. With a stored
  // volume of 0, for example, the request still asks for 1.
  const plainly = { ...ttsProviderSettings(provider), ttsSpeed: 1, ttsVolume: 1 };
  const options = { language: 'Japanese', failure: 'MiniMax 语音连接测试失败', baseUrl: provider.baseUrl };
  const audio = await requestMinimaxAudio('こんにちは、接続テストです。', plainly, options);
  if (!audio) throw new ClientApiError('UPSTREAM_UNAVAILABLE', 'MiniMax 返回了空音频');
}

type TestStatus = Pick<TestResult, 'ok' | 'text'>;

/**
 * Tests speech input with half a second of silence. Returns the status line for all outcomes but a missing key, which
 * throws.
 */
async function testSpeechInput(provider: ProviderProfile): Promise<TestStatus> {
  const target = asrTarget(provider);
  if (!target.key) throw new ClientApiError('APP_KEY_MISSING', '请先填写 API Key');
  // This is settled before anything is sent. MiMo models are exempt from the check, whatever their
  // name.
  if (!target.isMimo && isStreamingAsrModel(target.model)) {
    return failed(`「${target.model}」是实时流式模型（走 WebSocket），本应用调不了 —— 请改用非流式模型`);
  }
  // A new `Float32Array` is filled with zeros, which is silence. Half as many samples as the rate
  // per second make half a second: 8,000 at 16 kHz.
  const silence = float32ToWavBase64(new Float32Array(ASR_TARGET_SAMPLE_RATE / 2), ASR_TARGET_SAMPLE_RATE);
  // Whatever is thrown while sending or while reading the answer becomes a status line. A base URL
  // without a scheme, such as `api.test`, ends here, too.
  try {
    return statusOfAnswer(target, await sendRecording(target, silence));
  } catch (error) {
    return failed((error as Error).message);
  }
}

function statusOfAnswer({ isMimo, model }: AsrTarget, result: EgressResult): TestStatus {
  const { status } = result;
  const isRefused = isAsrRefusal(result);
  // A service that complains of hearing no words has already accepted the key and the model, so
  // this refusal counts as success. MiMo is left out, so any refusal from there is a failure.
  const heardNothing = isRefused && !isMimo && isAsrNoWordsError(result);
  // An answer `{ code: 'Arrearage', message: '欠费' }` with the status 200 gives “❌ 服务额度已耗尽：欠费（HTTP
  // 200）”: the cause, the service's own words, then the status.
  if (isRefused && !heardNothing) return failed(`${causeOf(result)}${reasonOf(result)}（HTTP ${status || '?'}）`);

  const connected = `✅ 连接成功（HTTP ${status || 200}）：`;
  if (isMimo) return { ok: true, text: `${connected}${model} 可用` };
  const remark = heardNothing ? '（测试发的是 0.5 秒静音，模型如实回「没有听到词」—— 属正常，录真话就会出文字）' : '';
  return { ok: true, text: `${connected}Key 有效、${model} 可调用${remark}` };
}

/** What a known cause means for the user, before the service's own words. */
function causeOf({ status, payload, rawText }: EgressResult): string {
  // A cause without a title adds nothing, so the line then begins with the reason.
  const title = CAUSES[inferApiErrorCode(status, payload, rawText)]?.title;
  return title ? `${title}：` : '';
}

function reasonOf({ ok, status, payload }: EgressResult): string {
  // Alibaba's message says more than what is beside it.
  const words = asText(payload?.message) || extractProviderErrorMessage(payload);
  // A success without a payload wasn't JSON, as when a web page answers. A refusal without words
  // falls back on its status: an empty object with 503 gives “HTTP 503”.
  return words || (ok && !payload ? '接口返回的不是有效 JSON' : `HTTP ${status}`);
}

function failed(reason: string): TestStatus {
  return { ok: false, text: `❌ ${reason}` };
}
