/*
 * Ranks documents through the target that the options or settings name: a dedicated provider is
 * asked at `/rerank`, a chat model grades them by prompt. Either way the results point into the
 * caller's list by index. A blank document fails the call before a request goes out, but only
 * after a target was found.
 */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { chatProviderToSettings } from '../models/pairs.ts';
import { rerankByChat } from './chat-rerank.ts';
import { askProvider, requireTarget, type AuxiliaryOptions } from './requests.ts';
import { bestFirst, type RerankScore } from './scores.ts';

export interface RerankResult {
  /** Best first. */
  results: RerankScore[];
  model: string;
  /** A chat model stood in for a provider. */
  fallback?: 'chat-llm';
}

export interface RerankOptions extends AuxiliaryOptions {
  /** How many results to give; 0 gives all. */
  topN?: number;
}

/** Scores documents against a query. */
export async function callRerankAPI(
  query: string,
  documents: string | string[],
  options: RerankOptions = {},
): Promise<RerankResult> {
  const target = requireTarget('rerank', options);
  const candidates = [documents].flat();
  if (candidates.length === 0 || candidates.some((text) => !text.trim())) {
    throw new ClientApiError('BAD_REQUEST', '重排序的文档列表里有空文本');
  }

  const { provider, model } = target;
  // A `topN` of 2.9 becomes 2, and -3 becomes 0, which means no limit.
  const top = Math.max(0, Math.trunc(options.topN ?? 0));
  if (target.isChat) {
    const results = await rerankByChat(query, candidates, chatProviderToSettings(provider, model));
    // `slice(0, 0)` would give nothing, so 0 turns into undefined and the whole ranking stays.
    return { results: results.slice(0, top || undefined), model, fallback: 'chat-llm' };
  }
  const payload = await askProvider(target, '/rerank', {
    query,
    documents: candidates,
    ...(top > 0 && { top_n: top }),
  });
  return { results: readResults(payload, candidates.length), model };
}

/**
 * An entry whose index is no place in the list is dropped, since callers look documents up by it;
 * an unreadable score counts as 0. Unlike in the chat ranking, documents that the provider left
 * out stay out.
 */
function readResults(payload: any, documents: number): RerankScore[] {
  const entries: any[] = Array.isArray(payload?.results) ? payload.results : [];
  const results = entries
    .map((entry) => ({
      index: Number(entry?.index),
      relevanceScore: Number(entry?.relevance_score ?? entry?.score) || 0,
    }))
    .filter(({ index }) => Number.isInteger(index) && index >= 0 && index < documents);
  if (results.length === 0) throw new ClientApiError('UPSTREAM_UNAVAILABLE', '重排序接口没有返回结果（results 为空）');
  return bestFirst(results);
}
