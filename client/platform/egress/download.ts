import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { inferApiErrorCode } from '../../base/errors/reply-errors.ts';
import { getNativeByokHttpPlugin } from '../runtime.ts';
import type { PostOptions } from './json-requests.ts';
import { readBody } from './result.ts';
import { fetchFromDevice } from './relay.ts';

/** A failed download throws instead. */
interface EgressBinaryResult {
  ok: true;
  status: number;
  bytes: ArrayBuffer;
  /** Empty when unknown. */
  contentType: string;
}

/** Downloads an audio file from the URL that a provider has returned. */
export async function getBinaryFromDevice(
  url: string,
  { timeoutMs = 120_000, signal }: PostOptions = {},
): Promise<EgressBinaryResult> {
  const address = url.trim();
  const plugin = getNativeByokHttpPlugin();
  if (plugin?.get) {
    // Phones block HTTP without TLS.
    const secure = address.replace(/^http:/i, 'https:');
    const { ok, status = 0, body, contentType = '' } = await plugin.get({ url: secure, timeoutMs });
    if (!ok) throw downloadFailure('音频文件下载失败', status);
    if (!body) throw new ClientApiError('UPSTREAM_UNAVAILABLE', '音频文件下载结果为空');
    return { ok, status: status || 200, bytes: base64ToArrayBuffer(body), contentType };
  }

  const response = await fetchFromDevice(address, { method: 'GET', headers: {} }, timeoutMs, signal);
  const { ok, status, headers } = response;
  if (!ok) throw downloadFailure(`音频文件下载失败（HTTP ${status}）`, status);
  const body = await readBody(response, timeoutMs);
  return { ok, status, bytes: await body.arrayBuffer(), contentType: headers.get('content-type') ?? '' };
}

function downloadFailure(message: string, status: number): ClientApiError {
  return new ClientApiError(inferApiErrorCode(status, null), message, { status });
}

/** Throws on invalid base64. */
export function base64ToArrayBuffer(base64: string): ArrayBuffer {
  const characters = atob(base64.replace(/\s+/g, ''));
  const bytes = new Uint8Array(characters.length);
  for (let i = 0; i < bytes.length; i += 1) bytes[i] = characters.charCodeAt(i);
  return bytes.buffer;
}
