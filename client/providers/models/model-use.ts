/** What a model is for, as far as its name and the provider's list show. */
export type ModelUse = 'chat' | 'embedding' | 'rerank' | 'other';

/** The first that fits. Names of rerankers often hold that of an embedding model. */
const OTHER_USES: readonly [ModelUse, RegExp][] = [
  ['rerank', /rerank/i],
  ['embedding', /embed|similarity|minilm|\b(bce|bge|e5|gte|m3e|voyage)\b/i],
  ['other', /audio|speech|voice|whisper|transcri|realtime|\b(asr|stt|tts)\b/i],
  ['other', /image|video|diffusion|dall-?e|midjourney|\b(cogview|flux|kling|kolors|sdxl|sora|veo)\b|\bwanx?\d/i],
  ['other', /moderation|guard|music|\bocr\b|babbage|davinci|turbo-instruct/i],
];

/** Models that chat bear all kinds of names, so whatever shows no other use is one. */
export const useOf = (...words: string[]): ModelUse =>
  OTHER_USES.find(([, pattern]) => words.some((word) => pattern.test(word)))?.[0] ?? 'chat';
