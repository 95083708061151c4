/** Finds out in which format a service wants to be asked, by its list of models: that costs nothing, however often it is asked for. */
import { getJsonFromDevice } from '../../platform/egress/index.ts';
import { CHAT_API_FORMATS, type ChatApiFormat } from '../../state/config/formats.ts';
import { checkedAddress, stripChatFunctionSuffix, withVersion } from './base-url.ts';
import { anthropicHeaders, bearerHeaders } from './key-headers.ts';
import { parseModelList } from './model-list.ts';

const TIMEOUT_MS = 15_000;

export interface ProtocolVerdict {
  id: ChatApiFormat;
  label: string;
  /** A list came back. Otherwise the service only answered, for a `reason` of its own. */
  keyOk: boolean;
  reason?: 'empty' | 'auth' | 'rejected';
  models?: string[];
}

/** Refusals that only a service which knows the path gives. */
const REFUSALS: Readonly<Record<number, ProtocolVerdict['reason']>> = {
  401: 'auth',
  403: 'auth',
  400: 'rejected',
  405: 'rejected',
  422: 'rejected',
  429: 'rejected',
};

/** The first format in which a list comes, else the first in which there was an answer, else null. Never fails. */
export async function detectChatProtocolForCreate(baseUrl: string, apiKey: string): Promise<ProtocolVerdict | null> {
  const base = stripChatFunctionSuffix(baseUrl);
  if (!base) return null;
  let evidence: ProtocolVerdict | null = null;
  for (const { id, url, headers } of attempts(base, apiKey.trim())) {
    const result = await ask(url, headers).catch(() => null);
    if (!result) continue;
    const { label } = CHAT_API_FORMATS[id];
    const models = parseModelList(result.payload);
    if (result.ok && models.length > 0) return { id, label, keyOk: true, models };
    const reason = result.ok ? 'empty' : REFUSALS[result.status];
    if (reason) evidence ??= { id, label, keyOk: false, reason };
  }
  return evidence;
}

const ask = async (url: string, headers: Record<string, string>) =>
  getJsonFromDevice(checkedAddress(url), headers, TIMEOUT_MS);

function attempts(base: string, key: string): { id: ChatApiFormat; url: string; headers: Record<string, string> }[] {
  // Even an empty key says which format is meant, where a gateway speaks both.
  const headers = { 'x-api-key': key, ...bearerHeaders(key), ...anthropicHeaders(key) };
  return [
    { id: 'openai-compatible', url: `${base}/models`, headers: bearerHeaders(key) },
    ...[...new Set([withVersion(base), base])].map((path) => ({
      id: 'anthropic' as const,
      url: `${path}/models`,
      headers,
    })),
  ];
}
