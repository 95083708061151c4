import { ClientApiError, isAbortError } from '../../base/errors/client-api-error.ts';
import { consumeStream, type OnDelta, type StreamFormat } from '../../base/stream/consume.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { getNativeByokHttpPlugin } from '../edition.ts';
import { fetchWithTimeout } from './fetch-with-timeout.ts';
import { jsonPost, postJsonFromDevice, type PostOptions } from './json-requests.ts';
import { detectLocalRelay, explainLoss, fetchOverRelay, readRelayed } from './relay.ts';
import { readResult, type EgressResult } from './result.ts';

interface StreamOptions extends PostOptions {
  /** Reads the stream. */
  format: StreamFormat;
  /** Receives text and reasoning as they arrive. */
  onDelta?: OnDelta | null;
}

interface ChatRequestOptions extends StreamOptions {
  /** False turns streaming off. */
  stream?: boolean;
}

/** Streams where possible. When a gateway refuses to stream, the request is repeated without streaming. */
export async function requestChatJson(
  endpoint: string,
  body: object,
  headers: Record<string, string>,
  { stream, onDelta, format, ...options }: ChatRequestOptions,
): Promise<EgressResult> {
  // The phone shell's plug-in can't stream.
  const canStream = stream !== false && !getNativeByokHttpPlugin()?.post;
  if (!canStream) return postJsonFromDevice(endpoint, body, headers, options);

  let delivered = false;
  const deliver: OnDelta = (chunk) => {
    delivered = true;
    onDelta?.(chunk);
  };
  try {
    return await streamJsonFromDevice(endpoint, body, headers, { ...options, format, onDelta: onDelta && deliver });
  } catch (error) {
    // No second request after a stop, after a full time-out, or when it would replace text that the user is reading.
    if (isAbortError(error) || isTimeout(error)) throw error;
    if (delivered) return explainLoss(error).catch(blameProvider);
    console.warn(`[Chat] ${format.id} 流式不可用，退回非流式：${(error as Error).message}`);
    return postJsonFromDevice(endpoint, body, headers, options);
  }
}

/** The result has the shape of a plain request's. */
async function streamJsonFromDevice(
  url: string,
  body: object,
  headers: Record<string, string>,
  { format, timeoutMs = 120_000, signal, onDelta }: StreamOptions,
): Promise<EgressResult> {
  const post = jsonPost({ ...body, stream: true }, headers);
  const relay = await unlessStopped(signal, detectLocalRelay);
  const response = await (relay ? fetchOverRelay : fetchWithTimeout)(url, post, timeoutMs, signal);

  const streams = response.ok && /text\/event-stream/i.test(response.headers.get('content-type') ?? '');
  if (!streams) return (relay ? readRelayed : readResult)(response, timeoutMs);

  const { payload } = await consumeStream(response, format, onDelta, timeoutMs);
  return { ok: true, status: response.status, rawText: JSON.stringify(payload), payload };
}

/** Browsers report a lost connection like a request that was never sent, and the user would check the wrong things. */
function blameProvider(error: unknown): never {
  throw error instanceof TypeError ? new ClientApiError('UPSTREAM_UNAVAILABLE', '回复到一半时连接断开了') : error;
}

function isTimeout(error: unknown): boolean {
  return error instanceof ClientApiError && error.code === 'REQUEST_TIMEOUT';
}
