import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { reportsFailure } from '../../base/errors/reply-errors.ts';
import { postJsonFromDevice, throwProviderResponseError } from '../../platform/egress/index.ts';
import type { Conversation } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { bearerHeaders, checkedAddress } from '../models/base-url.ts';
import { auxiliaryGap, resolveModelProvider, type AuxiliaryKind, type ModelTarget } from './targets.ts';

export interface AuxiliaryOptions {
  /** A binding in place of the one in the settings. */
  providerId?: string;
  /** Whose chat model the binding "chat:" means; the current one's by default. */
  conversation?: Conversation | null;
}

const NAMES: Record<AuxiliaryKind, string> = { embedding: '嵌入', rerank: '重排序' };

/** Who does the work; fails when there is nobody. */
export function requireTarget(kind: AuxiliaryKind, { providerId, conversation }: AuxiliaryOptions): ModelTarget {
  const target = resolveModelProvider(kind, providerId, conversation);
  if (target) return target;
  const name = NAMES[kind];
  throw new ClientApiError('APP_KEY_MISSING', `还没有${name}服务：先在 设置 → 模型 → ${name} 里点「＋新增」添加一家`);
}

/** Asks a dedicated provider and gives its reply. The model is added to the body. */
export async function askProvider(target: ModelTarget, path: string, body: object): Promise<any> {
  const { provider, model } = target;
  const name = NAMES[target.kind];
  const gap = auxiliaryGap(provider);
  if (gap === 'key') throw new ClientApiError('APP_KEY_MISSING', `请先在 设置 → 模型 → ${name} 里给这家填好 API Key`);
  if (gap === 'baseUrl') throw new ClientApiError('APP_BAD_URL', `这家${name}服务还没填接口地址`);
  if (gap) throw new ClientApiError('APP_BAD_URL', `这家${name}服务还没填模型名`);

  const url = checkedAddress(target.baseUrl.replace(/\/+$/, '')) + path;
  const headers = bearerHeaders(getProviderSecret(provider.id).trim());
  const result = await postJsonFromDevice(url, { model, ...body }, headers, { timeoutMs: 60_000 });
  if (!result.ok || reportsFailure(result.payload)) throwProviderResponseError(result, `${name}请求失败`);
  return result.payload;
}
