/** Fetches the models that a provider offers, and what each is for. Unlike a chat request, this costs nothing. */
import { serviceAt, SERVICES } from '../../../common/services.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { guardNotice } from '../../base/errors/presentation.ts';
import { reportsFailure } from '../../base/errors/reply-errors.ts';
import { extractProviderErrorMessage, isWebPage } from '../../base/errors/reply-words.ts';
import { asText } from '../../base/json.ts';
import { cutText } from '../../base/text.ts';
import { getJsonFromDevice, providerResponseError, type EgressResult } from '../../platform/egress/index.ts';
import { checkedAddress, failureText, stripChatFunctionSuffix, WEB_PAGE_FOUND, wrongAddressText } from '../base-url.ts';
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
    failure ??= listFailure(result, url, endpoint, secret);
    // Another address or another header for the key helps only with these statuses.
    if (![401, 403, 404].includes(result.status)) break;
  }
  throw failure;
}

/** The error of a reply without models. `endpoint` lacks the parameters of the `url` that was asked. */
function listFailure(result: EgressResult, url: string, endpoint: string, key: string): ClientApiError {
  const { ok, status, payload, rawText } = result;
  if (!key && [401, 403].includes(status) && !guardNotice(status, rawText))
    return new ClientApiError('APP_KEY_MISSING', keyNeed(url, extractProviderErrorMessage(payload, rawText)));
  if (!ok || reportsFailure(payload)) {
    const unexplained = `服务商没有说明原因（HTTP ${status}）`;
    return providerResponseError(result, failureText(unexplained, '模型列表', status, endpoint), { address: url, key });
  }
  if (payload) return new ClientApiError('REQUEST_FAILED', '这家服务没有给出模型，可能要先在它的网站上开通。');
  const answer = cutText(rawText.trim(), 120) || '（空）';
  const found = isWebPage(rawText) ? WEB_PAGE_FOUND : `这个地址的回答不是模型列表，而是「${answer}」`;
  return new ClientApiError('APP_BAD_URL', wrongAddressText(endpoint, found));
}

function keyNeed(address: string, words: string): string {
  const service = serviceAt(address);
  const source = (service && SERVICES[service].keyUrl) ?? '这家服务的网站';
  return `请先填写 API Key，它在这里申请：${source}${words && `\n· 服务商原话：${words}`}`;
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
