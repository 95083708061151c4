import { hideKeys, patternOfKeys } from '../../../common/redaction.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { guardNotice } from '../../base/errors/presentation.ts';
import { adviseOnSite, type Credentials } from '../../base/errors/key-sites.ts';
import { inferApiErrorCode, retryDelayIn } from '../../base/errors/reply-errors.ts';
import {
  extractProviderErrorMessage,
  getApiErrorText,
  isWebPage,
  parseErrorReply,
} from '../../base/errors/reply-words.ts';
import { parseJson } from '../../base/json.ts';
import { readPieces, StreamIdleTimeout } from '../../base/stream/read-stream.ts';
import { requestTimeout } from './fetch-with-timeout.ts';

/** A provider's reply, whichever way it came. An HTTP failure is a result too, with `ok` false. */
export interface EgressResult {
  ok: boolean;
  /** The HTTP status; 0 when the phone shell reports none. */
  status: number;
  rawText: string;
  /** The body as JSON; null when it is empty or not JSON. Its shape is the provider's, hence `any`. */
  payload: any;
  /** How long the provider wants to be left alone, if a header says so. */
  retryAfterMs?: number;
}

export function toResult(ok: boolean, status: number, rawText: string): EgressResult {
  return { ok, status, rawText, payload: ok ? parseJson(rawText) : parseErrorReply(rawText) };
}

export async function readResult(response: Response, idleTimeoutMs: number): Promise<EgressResult> {
  const body = await readBody(response, idleTimeoutMs);
  const result = toResult(response.ok, response.status, await body.text());
  return { ...result, retryAfterMs: retryAfterIn(response) };
}

/** The header holds seconds or a date. */
function retryAfterIn({ headers }: Response): number | undefined {
  const value = headers.get('retry-after') ?? '';
  const delay = Number(value) * 1000 || Date.parse(value) - Date.now();
  return delay > 0 ? delay : undefined;
}

/** Reads the whole body. Throws a time-out when the provider falls silent in the middle of it. */
export async function readBody(response: Response, idleTimeoutMs: number): Promise<Blob> {
  if (!response.body) return response.blob();
  const reader = response.body.getReader();
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  try {
    for await (const piece of readPieces(reader, idleTimeoutMs)) pieces.push(piece);
    return new Blob(pieces);
  } catch (error) {
    throw error instanceof StreamIdleTimeout ? requestTimeout(idleTimeoutMs) : error;
  }
}

const RATE_LIMIT_HINT =
  '（上游限流：请等 1～2 分钟再试；若同一个 Key 同时在跑语音识别和语音输出，两者共享同一份调用配额）';

/** How servers say that they have nothing at an address. */
const NO_SUCH_ADDRESS =
  /^$|^(404 )?((page|file|path|url|route|endpoint|resource|method) )?not (found|allowed)\W*$|(invalid|unknown request) url|cannot (get|post)/i;

export function throwProviderResponseError(...reply: Parameters<typeof providerResponseError>): never {
  throw providerResponseError(...reply);
}

/**
 * Makes the shared error of a provider's failed reply, and logs it in one line. With what the request was `sentWith`, the
 * user also reads where a refused key may belong.
 */
export function providerResponseError(
  { status, payload, rawText, retryAfterMs }: EgressResult,
  fallbackMessage: string,
  sentWith?: Credentials,
): ClientApiError {
  // Some gateways repeat the whole key. The reason may be kept in the conversation, which the user shares.
  const reason = hideKeys(extractProviderErrorMessage(payload, rawText), patternOfKeys([sentWith?.key ?? '']));
  const guard = guardNotice(status, rawText);
  const code = guard ? 'UPSTREAM_UNAVAILABLE' : inferApiErrorCode(status, payload, rawText);
  const isWrongAddress =
    code === 'REQUEST_FAILED' && [404, 405].includes(status) && (isWebPage(rawText) || NO_SUCH_ADDRESS.test(reason));
  // Such words don't help. The caller's may say what to change about the address.
  const words = isWrongAddress || guard ? '' : reason;
  const delay = retryAfterMs || retryDelayIn(getApiErrorText(payload, rawText));
  let message = guard || words || fallbackMessage.trim();
  if (status === 429 && code === 'RATE_LIMITED' && !delay && !/稍后|重试|频率|限流/.test(message))
    message += RATE_LIMIT_HINT;

  const raw = rawText && rawText !== message ? ` | raw: ${rawText.slice(0, 300)}` : '';
  console.error(`[Provider] HTTP ${status}: ${message}${raw}`);

  return new ClientApiError(code, message, {
    status,
    words,
    retryAfterMs: delay,
    ...(sentWith && adviseOnSite(code, sentWith)),
    ...(isWrongAddress && { field: 'baseUrl' }),
    ...(guard && { advice: guard }),
    providerLogged: true,
  });
}
