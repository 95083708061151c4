/** Turns texts into vectors with the model that the user has chosen. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { cutText } from '../../base/text.ts';
import { callEmbeddingAPI, chatKeywordVector } from '../../providers/auxiliary/embedding.ts';
import { resolveModelFingerprint, resolveModelProvider } from '../../providers/auxiliary/targets.ts';
import type { Conversation } from '../../state/records.ts';

/** How vectors are stored; part of the fingerprint, so a change here makes all vectors anew. */
const FORMAT = 'int8q1';

/**
 * The fingerprint for chat models, which embed nothing: their vectors are made of the texts' own words, in a way called
 * "kw2".
 */
const KEYWORDS = `chat-keywords|${FORMAT}|kw2`;

const BATCH = 32;

/** The longest text that is embedded. Most models take as much, and a text's beginning says what it is about. */
export const MAX_CHARS = 2000;

/** The longest text for models that take 512 tokens. */
const SHORT_CHARS = 400;

/** The HTTP statuses with which providers refuse too long a text or too many. */
const TOO_MUCH = [400, 413, 422, 500];

const TRIAL_TEXT = '向量索引重建校验';

const NO_VECTORS = '嵌入返回了空向量或维度不一致的向量';

/** Names the embedding model. Only vectors with the same fingerprint can be compared. Empty without a model. */
export function embeddingFingerprint(conversation?: Conversation | null): string {
  const target = resolveModelProvider('embedding', '', conversation);
  if (!target) return '';
  return target.isChat ? KEYWORDS : `${resolveModelFingerprint('embedding')}|${FORMAT}`;
}

/** Asks the model for the length of its vectors. Throws when it doesn't answer. */
export async function trialLength(fingerprint: string): Promise<number> {
  const [vector] = await embed([TRIAL_TEXT], fingerprint);
  if (!vector) throw new Error(NO_VECTORS);
  return vector.length;
}

/**
 * Embeds texts. Null stands for a text for which the model has no numbers. Throws when another model has been chosen
 * meanwhile: its vectors must not get among those of this one.
 */
async function embed(texts: readonly string[], fingerprint: string): Promise<(number[] | null)[]> {
  if (fingerprint === KEYWORDS) return texts.map(chatKeywordVector);
  if (embeddingFingerprint() !== fingerprint) throw new Error('嵌入配置在建索引过程中发生变化，已中止');
  const { embeddings, dims } = await callEmbeddingAPI([...texts]);
  if (dims === 0 || embeddings.some(({ length }) => length !== dims)) throw new Error(NO_VECTORS);
  return embeddings.map((vector) => (vector.every(Number.isFinite) ? vector : null));
}

/** Embeds texts. Null when they were too much for the provider. */
async function tryToEmbed(texts: readonly string[], fingerprint: string): Promise<(number[] | null)[] | null> {
  return embed(texts, fingerprint).catch((error: unknown) => {
    if (error instanceof ClientApiError && TOO_MUCH.includes(error.status)) return null;
    throw error;
  });
}

/**
 * Embeds texts in batches as large as the provider takes, and gives the vectors of each as they come, in order. A text
 * that is refused even alone has none.
 */
export async function* embedInBatches(
  texts: readonly string[],
  fingerprint: string,
): AsyncGenerator<(number[] | null)[]> {
  let [size, maxChars] = [BATCH, MAX_CHARS];
  for (let at = 0; at < texts.length;) {
    const batch = texts.slice(at, at + size).map((text) => cutText(text, maxChars));
    let vectors = await tryToEmbed(batch, fingerprint);
    if (!vectors && batch.length > 1) {
      size = Math.ceil(batch.length / 2);
      continue;
    }
    if (!vectors) {
      vectors = await tryToEmbed([cutText(batch[0]!, SHORT_CHARS)], fingerprint);
      if (vectors) maxChars = SHORT_CHARS;
      size = BATCH;
    }
    // Unless the texts are at fault, the trial throws.
    if (!vectors?.some(Boolean)) await trialLength(fingerprint);
    yield vectors ?? [null];
    at += batch.length;
  }
}
