/** Fetches the models that a provider offers, and what each is for. Unlike a chat request, this costs nothing. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { adviseOnSite } from '../../base/errors/key-sites.ts';
import { guardNotice } from '../../base/errors/presentation.ts';
import { extractProviderErrorMessage, isWebPage } from '../../base/errors/reply-words.ts';
import type { Gap } from '../../base/gap.ts';
import { asText } from '../../base/json.ts';
import { cutText } from '../../base/text.ts';
import { getJsonFromDevice, type EgressResult } from '../../platform/egress/index.ts';
import { DEEPSEEK_DIRECT_BASE_URL } from '../../state/config/formats.ts';
import { checkedAddress, stripChatFunctionSuffix } from '../base-url.ts';
import { noteDeclaredTerms } from '../chat/declared-terms.ts';
import { wireFormatOf } from '../chat/formats.ts';

const TIMEOUT_MS = 20_000;

export function modelsEndpointFor(baseUrl: string, format: string): string {
  const base = stripChatFunctionSuffix(baseUrl);
  if (!base) throw new ClientApiError('APP_BAD_URL', '请先填写 API Base URL');
  if (/\/models$/i.test(base)) return base;
  return `${wireFormatOf(format).root(base)}/models`;
}

export interface OfferedModel {
  name: string;
  use: ModelUse;
}

/** Models of which only the names are known. */
export const modelsNamed = (names: readonly string[]): OfferedModel[] =>
  names.map((name) => ({ name, use: useOf(name) }));

/** The entries of the list, each once. Together's reply is nothing but the list. */
function entriesByName(payload: any): [string, any][] {
  const models: any[] = [payload?.data, payload].find(Array.isArray) ?? [];
  const byName = new Map(models.map((model) => [asText(model?.id ?? model), model]));
  byName.delete('');
  return [...byName];
}

/** The models in a reply, sorted by name. Relays may list a model once for each service that they have it from. */
function readModelList(payload: any): OfferedModel[] {
  return entriesByName(payload)
    .map(([name, { type, task, supported_endpoint_types: endpoints }]) => {
      // Some services say what a model is for, but each in another member.
      return { name, use: useOf(name, ...[type, task, endpoints].flat().map(asText)) };
    })
    .sort((a, b) => a.name.localeCompare(b.name));
}

const namesOf = (models: readonly OfferedModel[]) => models.map(({ name }) => name);

/** The model names in a reply, sorted. */
export const parseModelList = (payload: any): string[] => namesOf(readModelList(payload));

/** Fetches the names of the provider's models. Throws an error that tells the user what to change if there are none. */
export const fetchModelList = async (baseUrl: string, key: string, format: string): Promise<string[]> =>
  namesOf(await fetchOfferedModels(baseUrl, key, format));

/** Like `fetchModelList`, with what each model is for. */
export async function fetchOfferedModels(baseUrl: string, key: string, format: string): Promise<OfferedModel[]> {
  const endpoint = checkedAddress(modelsEndpointFor(baseUrl, format));
  const secret = key.trim();
  /** The failure of the first attempt, which follows the format exactly: it tells the user most. */
  let failure: Error | undefined;
  for (const { url, headers } of wireFormatOf(format).listModels(endpoint, secret)) {
    const result = await getJsonFromDevice(url, headers, TIMEOUT_MS).catch((error) => {
      throw failure ?? error;
    });
    const models = readModelList(result.payload);
    if (result.ok && models.length > 0) {
      for (const [name, entry] of entriesByName(result.payload)) noteDeclaredTerms(baseUrl, name, entry);
      return models;
    }
    const lacksKey = !secret && [401, 403].includes(result.status);
    const field = fieldToChange(result);
    const place = field === 'key' && secret ? adviseOnSite('APP_KEY_INVALID', { address: url, key: secret }) : {};
    failure ??= new ClientApiError(
      lacksKey ? 'APP_KEY_MISSING' : 'REQUEST_FAILED',
      [describeFailure(result, url, endpoint, lacksKey), place.advice].filter(Boolean).join('\n· '),
      { field: place.field ?? field },
    );
    // Another address or another header for the key helps only with these statuses.
    if (![401, 403, 404].includes(result.status)) break;
  }
  throw failure;
}

function fieldToChange({ ok, status, payload, rawText }: EgressResult): Gap | null {
  if (guardNotice(status, rawText)) return null;
  if (status === 401 || status === 403) return 'key';
  // An answer that isn't JSON comes from another address than the service's.
  return status === 404 || (ok && !payload) ? 'baseUrl' : null;
}

function describeFailure(
  { ok, status, payload, rawText }: EgressResult,
  url: string,
  endpoint: string,
  lacksKey: boolean,
): string {
  const asked = `\n· 实际请求：${url}`;
  if (!ok) {
    const words = guardNotice(status, rawText) || extractProviderErrorMessage(payload, rawText);
    if (status === 404) return `${words || 'HTTP 404'}${asked}${versionHint(endpoint)}`;
    if (!lacksKey) return words || `HTTP ${status}`;
    return (
      '没有填写 API Key：这家服务商要求鉴权。\n' +
      '· 请在「API Key」里填入这家提供商的 Key（本地 Ollama / LM Studio 等无需 Key 的服务可留空）。' +
      (words ? `\n· 服务商原话：${words}` : '')
    );
  }
  if (isWebPage(rawText)) return `接口返回的是网页（HTML），不是 API 响应${asked}${versionHint(endpoint)}`;
  if (!payload) return `接口返回的不是有效 JSON${asked}\n· 原文开头：${cutText(rawText, 120) || '(空)'}`;
  return `接口返回的 JSON 里没有模型列表（data 为空）${asked}\n· 如果这个服务确实有模型，可能是它的 /models 路径不同，或该账号下没有可用模型。`;
}

/**
 * Advice to add the version segment to the base URL, which is usually missing when nothing is there, or a web page.
 */
function versionHint(endpoint: string): string {
  // Users also paste the address of Ollama's own format.
  const base = endpoint.replace(/(\/api\/(chat|generate))?\/models$/i, '');
  if (/\/v\d/i.test(base)) return '';
  return `\n· 多半是 Base URL 少了版本段，试试：${base}/v1\n  （OpenAI 兼容的 Base URL 惯例上就带 /v1，例如 ${DEEPSEEK_DIRECT_BASE_URL}）`;
}

/** What a model is for, as far as its name and the provider's list show. */
export type ModelUse = 'chat' | 'embedding' | 'rerank' | 'other';

/**
 * Uses other than chat, by words in a model's name. The first that fits counts, since names of rerankers often contain
 * that of an embedding model.
 */
const OTHER_USES: readonly [ModelUse, RegExp][] = [
  ['rerank', /rerank/i],
  ['embedding', /embed|similarity|minilm|\b(bce|bge|e5|gte|m3e|voyage)\b/i],
  ['other', /audio|speech|voice|whisper|transcri|realtime|\b(asr|stt|tts)\b/i],
  ['other', /image|video|diffusion|dall-?e|midjourney|\b(cogview|flux|kling|kolors|sdxl|sora|veo)\b|\bwanx?\d/i],
  ['other', /moderation|guard|music|\bocr\b|babbage|davinci|turbo-instruct/i],
];

/** What a model is for. Chat models have all kinds of names, so a model without a sign of another use is one. */
export const useOf = (...words: string[]): ModelUse =>
  OTHER_USES.find(([, pattern]) => words.some((word) => pattern.test(word)))?.[0] ?? 'chat';
