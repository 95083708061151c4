/** One real, small request to a provider that isn't a chat, with what its detail says now. */
import { callEmbeddingAPI } from '../../chat/auxiliary/embedding.ts';
import { callRerankAPI } from '../../chat/auxiliary/rerank.ts';
import type { ProviderProfile } from '../../state/records.ts';
import type { ModelKind } from './kinds.ts';
import { testSpeechInput, testSpeechOutput } from './speech-tests.ts';

/** With a title it is told in a dialog, without one below the button. */
export interface TryResult {
  ok: boolean;
  title?: string;
  text: string;
}

const STORY = '夸父追日的故事';
const DOCUMENTS = [
  '夸父追着太阳跑，渴得喝干了黄河与渭水，最后倒在路上，手杖化成了桃林。',
  '今天午后有小雨，出门记得带伞。',
  '古人常借神话说人的志向与执着。',
];

export const TRY_SERVICE: Readonly<
  Record<Exclude<ModelKind, 'chat'>, (provider: ProviderProfile) => Promise<TryResult>>
> = {
  asr: testSpeechInput,

  tts: async (provider) => ({ ok: true, ...(await testSpeechOutput(provider)) }),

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
    const score = results[0]!.relevanceScore.toFixed(3);
    return {
      ok: true,
      title: '重排序连接正常',
      text: `重排序可用：返回 ${results.length} 条结果，最高相关度 ${score}（模型 ${model}）。`,
    };
  },
};
