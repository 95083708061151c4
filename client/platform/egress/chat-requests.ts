import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { isAbortError } from '../../base/errors/coerce.ts';
import type { OnDelta } from '../../base/stream/consume.ts';
import { chatStream } from '../../base/stream/index.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { getNativeByokHttpPlugin } from '../runtime.ts';
import { fetchWithTimeout } from './fetch-with-timeout.ts';
import { jsonPost, postJsonFromDevice, type PostOptions } from './json-requests.ts';
import { detectLocalRelay, fetchOverRelay, readRelayed } from './relay.ts';
import { readResult, type EgressResult } from './result.ts';

/** The options of a streamed request. */
export interface StreamOptions extends PostOptions {
  /** The wire format that the reply is read in. */
  format?: string;
  /** Receives text and reasoning as they arrive. */
  onDelta?: OnDelta | null;
}

/** The options of one chat request. */
export interface ChatRequestOptions extends StreamOptions {
  /** Exactly false asks for one plain request. */
  stream?: boolean;
}

/**
 * The one exit of the chat adapters. Streams where it can, and sends once more without
 * streaming when a gateway refuses to stream.
 */
export async function requestChatJson(
  endpoint: string,
  body: object,
  headers: Record<string, string> = {},
  { stream, onDelta, format = 'openai-compatible', ...options }: ChatRequestOptions = {},
): Promise<EgressResult> {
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
    // A second request would go out after the stop, wait as long again, or replace text already shown.
    if (isAbortError(error) || isTimeout(error)) throw error;
    if (delivered) throw brokenOff(error);
    console.warn(`[Chat] ${format} 流式不可用，退回非流式：${(error as Error).message}`);
    return postJsonFromDevice(endpoint, body, headers, options);
  }
}

/** Posts JSON and reads a streamed reply; the result looks like that of a plain request. */
export async function streamJsonFromDevice(
  url: string,
  body: object,
  headers: Record<string, string> = {},
  { format = 'openai-compatible', timeoutMs = 120_000, signal, onDelta }: StreamOptions = {},
): Promise<EgressResult> {
  // The phone shell's plug-in has no streams.
  if (getNativeByokHttpPlugin()?.post) return postJsonFromDevice(url, body, headers, { timeoutMs, signal });

  const post = jsonPost(chatStream.withStreamFlag(body, format, true), headers);
  const relay = await unlessStopped(signal, detectLocalRelay);
  const response = await (relay ? fetchOverRelay : fetchWithTimeout)(url, post, timeoutMs, signal);

  const streams = response.ok && /text\/event-stream/i.test(response.headers.get('content-type') ?? '');
  if (!streams) return (relay ? readRelayed : readResult)(response, timeoutMs);

  const { payload } = await chatStream.consumeStream(response, format, onDelta, timeoutMs);
  return { ok: true, status: response.status, rawText: JSON.stringify(payload), payload };
}

/** Browsers word this like a request that never went out, and the user would look for the fault in the wrong place. */
function brokenOff(error: unknown): unknown {
  return error instanceof TypeError ? new ClientApiError('UPSTREAM_UNAVAILABLE', '回复到一半时连接断开了') : error;
}

function isTimeout(error: unknown): boolean {
  return error instanceof ClientApiError && error.code === 'REQUEST_TIMEOUT';
}
