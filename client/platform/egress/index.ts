/**
 * Sends requests with the user's own keys to the AI providers: through the phone shell's HTTP plug-in, else over the relay of
 * the page's server, else directly. The result is the same for all three, and a key travels in headers only.
 */
import { fromBase64 } from '../../base/base64.ts';
import { ClientApiError, isAbortError, toClientApiError } from '../../base/errors/client-api-error.ts';
import { inferApiErrorCode } from '../../base/errors/reply-errors.ts';
import { consumeStream, type OnDelta, type StreamFormat } from '../../base/stream/consume.ts';
import { readPieces, StreamIdleTimeout } from '../../base/stream/read-stream.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { getNativeByokHttpPlugin } from '../edition.ts';
import type { ByokHttpReply } from '../phone/shell.ts';
import { explainLoss, fetchFromDevice, isEventStream, type ProviderRequest } from './relay.ts';
import { type EgressResult, readBody, readResult, toResult } from './result.ts';

export { fetchFromDevice } from './relay.ts';
export { providerResponseError, readBody, throwProviderResponseError, toResult, type EgressResult } from './result.ts';

export interface PostOptions {
  /** The longest gap without data, before the reply and within it. */
  timeoutMs?: number;
  signal?: AbortSignal | null;
}

interface StreamOptions extends PostOptions {
  /** The format in which the reply's stream is read. */
  format: StreamFormat;
  /** Receives text and reasoning as they arrive. */
  onDelta?: OnDelta | null;
  /** Called with each piece of the reply, whatever it holds. */
  onProgress?: (() => void) | undefined;
}

interface ChatRequestOptions extends StreamOptions {
  /** False turns streaming off. */
  stream?: boolean;
}

/** Whether replies can come piece by piece. The phone shell's plug-in has each only as a whole. */
export const canStream = () => !getNativeByokHttpPlugin()?.post;

/**
 * Sends a chat request, streaming where possible. When a gateway refuses to stream, the request is repeated without
 * streaming.
 */
export async function requestChatJson(
  endpoint: string,
  body: object,
  headers: Record<string, string>,
  { stream, onDelta, format, ...options }: ChatRequestOptions,
): Promise<EgressResult> {
  const whole = withoutStreamOptions(body);
  if (stream === false || !canStream()) return requestWhole(endpoint, whole, headers, { format, ...options });

  let delivered = false;
  const deliver: OnDelta = (chunk) => {
    delivered = true;
    onDelta?.(chunk);
  };
  try {
    return await streamJsonFromDevice(endpoint, body, headers, { ...options, format, onDelta: onDelta && deliver });
  } catch (error) {
    // A request isn't repeated after a stop, after a full time-out, without a way out, or when the new reply would replace
    // text that the user is reading.
    if (isTimeout(error) || isAbortError(error) || isCutOff(error)) throw error;
    if (delivered) return explainLoss(error).catch(blameProvider);
    console.warn(`[Chat] ${format.id} 流式不可用，退回非流式：${(error as Error).message}`);
    return requestWhole(endpoint, whole, headers, { format, ...options });
  }
}

/** Options for a stream are refused in a request for a whole reply. */
const withoutStreamOptions = ({ stream_options: _options, ...body }: { stream_options?: unknown }) => body;

/** Whether a provider has been silent for too long, before its headers or after them. */
const isTimeout = (error: unknown) =>
  error instanceof StreamIdleTimeout || (error instanceof ClientApiError && error.code === 'REQUEST_TIMEOUT');

/** Whether a request has got no further than to the server. */
const isCutOff = (error: unknown) =>
  error instanceof ClientApiError && (error.isHere || error.code === 'LOCAL_SERVER_UNREACHABLE');

/** How Qwen's services say that a model streams its replies, or its thoughts, and does nothing else. */
const ONLY_STREAMS = /only support stream|for non-streaming calls|stream=false/i;
const onlyStreaming = new Set<string>();

/** Requests a reply in one piece. If it is a stream all the same, that is read when it is complete. */
async function requestWhole(
  endpoint: string,
  body: { model?: unknown },
  headers: Record<string, string>,
  { format, ...options }: StreamOptions,
): Promise<EgressResult> {
  const model = `${endpoint}|${body.model}`;
  if (!onlyStreaming.has(model)) {
    const result = await postJsonFromDevice(endpoint, body, headers, options);
    if (result.ok || !ONLY_STREAMS.test(result.rawText)) return readEvents(result, format);
  }
  const result = await postJsonFromDevice(endpoint, { ...body, stream: true }, headers, options);
  // Only a success shows that it was about streaming: errors may also quote what was said in the conversation.
  if (result.ok) onlyStreaming.add(model);
  return readEvents(result, format);
}

/** How a stream of events begins. */
const EVENTS = /^\s*(?:data|event|id|retry)?:/;

/** The result with the reply that a stream in its text holds, if it is one. */
async function readEvents(result: EgressResult, format: StreamFormat): Promise<EgressResult> {
  if (!result.ok || !EVENTS.test(result.rawText)) return result;
  const { payload } = await consumeStream(new Response(result.rawText), format);
  return { ...result, payload };
}

/**
 * Whether a reply is a stream of events. Its beginning tells: some gateways call a stream plain text, and others call a
 * refusal in one piece a stream.
 */
async function isStream(response: Response, timeoutMs: number): Promise<boolean> {
  const copy = response.clone().body?.getReader();
  const decoder = new TextDecoder();
  let beginning = '';
  try {
    for await (const piece of copy ? readPieces(copy, timeoutMs) : []) {
      beginning = (beginning + decoder.decode(piece, { stream: true })).trimStart();
      if (beginning.length >= 'event:'.length) break;
    }
  } catch (error) {
    response.body?.cancel().catch(() => {});
    throw error;
  } finally {
    // The connection closes only once nobody reads the reply, nor its copy.
    copy?.cancel().catch(() => {});
  }
  return beginning ? EVENTS.test(beginning) : isEventStream(response);
}

/** Streams a reply. The result has the shape of a plain request's. */
async function streamJsonFromDevice(
  url: string,
  body: object,
  headers: Record<string, string>,
  { format, timeoutMs = 120_000, signal, onDelta, onProgress }: StreamOptions,
): Promise<EgressResult> {
  const post = jsonPost({ ...body, stream: true }, headers);
  const response = await fetchFromDevice(url, post, timeoutMs, signal);
  if (!response.ok || !(await isStream(response, timeoutMs))) return readResult(response, timeoutMs);

  // The signs of life that some services send in place of a reply are no progress.
  const readEvent: StreamFormat['readEvent'] = (event) => {
    const chunks = format.readEvent(event);
    if (chunks.length > 0) onProgress?.();
    return chunks;
  };
  const { payload } = await consumeStream(response, { ...format, readEvent }, onDelta, timeoutMs);
  return { ok: true, status: response.status, rawText: JSON.stringify(payload), payload };
}

/**
 * Blames the provider for a lost connection. Browsers report it like a request that was never sent, and the user would
 * check the wrong things.
 */
function blameProvider(error: unknown): never {
  throw error instanceof TypeError ? new ClientApiError('UPSTREAM_UNAVAILABLE', '回复到一半时连接断开了') : error;
}

/**
 * Posts JSON to a provider. An abort ends the wait at once, and also the request, except in the phone shell, which
 * can't cancel it.
 */
export function postJsonFromDevice(
  url: string,
  body: unknown,
  headers: Record<string, string> = {},
  { timeoutMs = 120_000, signal }: PostOptions = {},
): Promise<EgressResult> {
  return unlessStopped(signal, async () => {
    const plugin = getNativeByokHttpPlugin();
    if (plugin?.post) return fromPlugin(plugin.post({ url, headers, body: providerJson(body), timeoutMs }));
    return send(url, jsonPost(body, headers), timeoutMs, signal);
  });
}

export async function getJsonFromDevice(
  url: string,
  headers: Record<string, string> = {},
  timeoutMs = 20_000,
): Promise<EgressResult> {
  const plugin = getNativeByokHttpPlugin();
  if (plugin?.get) return fromPlugin(plugin.get({ url, headers, asText: true, timeoutMs }));
  return send(url, { method: 'GET', headers }, timeoutMs);
}

/** A request that posts JSON. The caller's headers may replace the content type. */
function jsonPost(body: unknown, headers: Record<string, string>): ProviderRequest {
  return { method: 'POST', headers: { 'Content-Type': 'application/json', ...headers }, body: providerJson(body) };
}

/**
 * Writes JSON without half surrogate pairs, which web pages and tools may hold: providers refuse a request with one,
 * and then each one that quotes it.
 */
const providerJson = (body: unknown) =>
  JSON.stringify(body, (_, value) => (typeof value === 'string' ? value.replace(/\p{Surrogate}/gu, '\uFFFD') : value));

const send = (url: string, request: ProviderRequest, timeoutMs: number, signal?: AbortSignal | null) =>
  fetchFromDevice(url, request, timeoutMs, signal)
    .then((response) => readResult(response, timeoutMs))
    .catch(explainLoss);

async function fromPlugin(reply: Promise<ByokHttpReply>): Promise<EgressResult> {
  const { ok, status = 0, body = '' } = await reply.catch(blamePhone);
  return toResult(Boolean(ok), status, body);
}

/** The phone's own words for a lost request, such as "Unable to resolve host", tell the user nothing. */
function blamePhone(error: unknown): never {
  const failure = toClientApiError(error);
  const isLost = failure.code === 'UNKNOWN_ERROR' || failure.code === 'NETWORK_ERROR';
  throw isLost ? new ClientApiError('PROVIDER_UNREACHABLE', failure.message, { retryable: true }) : failure;
}

/** Downloads an audio file from the URL that a provider has returned. */
export async function getBinaryFromDevice(
  url: string,
  { timeoutMs = 120_000, signal }: PostOptions = {},
): Promise<ArrayBuffer> {
  const address = url.trim();
  const plugin = getNativeByokHttpPlugin();
  if (plugin?.get) {
    // Phones block HTTP without TLS.
    const secure = address.replace(/^http:/i, 'https:');
    const { ok, status = 0, body } = await plugin.get({ url: secure, timeoutMs }).catch(blamePhone);
    if (!ok) throw downloadFailure('音频文件下载失败', status);
    const bytes = fromBase64(body ?? '');
    if (!bytes?.length) throw new ClientApiError('UPSTREAM_UNAVAILABLE', '音频文件下载结果为空');
    return bytes.buffer;
  }

  const response = await fetchFromDevice(address, { method: 'GET', headers: {} }, timeoutMs, signal);
  if (!response.ok) throw downloadFailure(`音频文件下载失败（HTTP ${response.status}）`, response.status);
  return (await readBody(response, timeoutMs)).arrayBuffer();
}

function downloadFailure(message: string, status: number): ClientApiError {
  return new ClientApiError(inferApiErrorCode(status, null), message, { status });
}
