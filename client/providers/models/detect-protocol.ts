/** Finds out which wire format a service speaks by requesting its list of models, which costs nothing. */
import { chatUrls, serviceAt, SERVICES } from '../../../common/services.ts';
import { CAUSES } from '../../base/errors/causes.ts';
import { inferApiErrorCode } from '../../base/errors/reply-errors.ts';
import { getJsonFromDevice, type EgressResult } from '../../platform/egress/index.ts';
import { CHAT_API_FORMATS, type ChatApiFormat, DEFAULT_CHAT_FORMAT } from '../../state/config/formats.ts';
import { bearerHeaders, checkedAddress, stripChatFunctionSuffix, withVersion } from '../base-url.ts';
import { WIRE_FORMATS } from '../chat/formats.ts';
import { parseModelList } from './model-list.ts';

const TIMEOUT_MS = 15_000;

export interface ProtocolVerdict {
  id: ChatApiFormat;
  label: string;
  /** Whether the service sent its list of models. If it only answered, `reason` says how. */
  keyOk: boolean;
  reason?: 'empty' | 'auth' | 'rejected';
  /** What the service has against the user in place of their key, such as their region; missing if it's the key. */
  obstacle?: string;
  models?: string[];
  /** The address at which it has answered, if the given one lacks the version. */
  baseUrl?: string;
}

/** Statuses with which a service refuses the request, but which prove that the path exists. */
const REFUSALS: Readonly<Record<number, ProtocolVerdict['reason']>> = {
  401: 'auth',
  403: 'auth',
  400: 'rejected',
  405: 'rejected',
  422: 'rejected',
  429: 'rejected',
};

/**
 * Tries the formats. The first that brings a list of models wins, else the first that brings any answer, else null.
 * Never throws.
 */
export async function detectChatProtocolForCreate(baseUrl: string, apiKey: string): Promise<ProtocolVerdict | null> {
  const base = stripChatFunctionSuffix(baseUrl);
  if (!base) return null;
  let evidence: ProtocolVerdict | null = null;
  const attempts = Object.values(WIRE_FORMATS).flatMap(({ id, detect }) =>
    (detect?.(base, apiKey.trim()) ?? []).map((request) => ({ id, ...request })),
  );
  for (const { id, url, headers } of attempts) {
    const result = await requestList(url, headers).catch(() => null);
    if (!result) continue;
    const models = parseModelList(result.payload);
    // Chat requests in OpenAI's format would go to another address than the one that has answered.
    const isElsewhere = id !== DEFAULT_CHAT_FORMAT && url !== `${base}/models`;
    const speaksOpenAI = async () => models.length > 0 && (await listsAsOpenAI(url, apiKey));
    const lacksVersion = isElsewhere && (isOpenAIAnswer(result.payload) || (await speaksOpenAI()));
    const found = lacksVersion ? { id: DEFAULT_CHAT_FORMAT, baseUrl: withVersion(base) } : { id };
    if (result.ok && models.length > 0) return verdict({ ...found, models });
    const reason = result.ok ? 'empty' : REFUSALS[result.status];
    // Where the version is missing, a relay shows its web page. The interface's own refusal says more.
    if (reason && (!evidence || (lacksVersion && evidence.reason === 'empty')))
      evidence = verdict({ ...found, reason, ...(reason === 'auth' && obstacleIn(result)) });
  }
  return evidence;
}

/**
 * Like `detectChatProtocolForCreate`. A key that a known service refuses is also tried at its other addresses, since
 * those of a plan or of another part of the world take keys of their own.
 */
export async function detectChatService(baseUrl: string, apiKey: string): Promise<ProtocolVerdict | null> {
  const found = await detectChatProtocolForCreate(baseUrl, apiKey);
  const service = serviceAt(baseUrl);
  if (found?.reason !== 'auth' || found.obstacle || !apiKey || !service || !SERVICES[service].sites) return found;
  for (const address of chatUrls(service)) {
    const other = address === baseUrl ? null : await detectChatProtocolForCreate(address, apiKey);
    if (other?.keyOk) return { baseUrl: address, ...other };
  }
  return found;
}

const verdict = (found: Omit<ProtocolVerdict, 'label' | 'keyOk'>): ProtocolVerdict => ({
  label: CHAT_API_FORMATS[found.id].label,
  keyOk: !found.reason,
  ...found,
});

function obstacleIn({ status, payload, rawText }: EgressResult): Pick<ProtocolVerdict, 'obstacle'> {
  const code = inferApiErrorCode(status, payload, rawText);
  const obstacle = code === 'APP_KEY_INVALID' ? '' : CAUSES[code]?.title;
  return obstacle ? { obstacle } : {};
}

/** Whether a gateway that has listed its models in another format knows OpenAI's, too: it answers in that of the request. */
const listsAsOpenAI = (url: string, key: string) =>
  requestList(url, bearerHeaders(key.trim())).then(
    ({ ok, payload }) => ok && isOpenAIAnswer(payload),
    () => false,
  );

/** Whether the answer, a list or a refusal, is in OpenAI's format. */
const isOpenAIAnswer = (payload: any) => payload?.object === 'list' || (payload?.error && payload.type !== 'error');

const requestList = async (url: string, headers: Record<string, string>) =>
  getJsonFromDevice(checkedAddress(url), headers, TIMEOUT_MS);
