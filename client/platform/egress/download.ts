/*
 * Fetches a finished audio file as raw bytes, either as Base64 text through the phone shell's
 * plug-in or as an ordinary response from fetchFromDevice. Both routes trim the address and turn a
 * failed status into a ClientApiError. The caller's signal reaches only the second route.
 */
import { fromBase64 } from '../../base/base64.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { inferApiErrorCode } from '../../base/errors/reply-errors.ts';
import { getNativeByokHttpPlugin } from '../edition.ts';
import type { PostOptions } from './json-requests.ts';
import { fetchFromDevice } from './relay.ts';
import { readBody } from './result.ts';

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
    const { ok, status = 0, body } = await plugin.get({ url: secure, timeoutMs });
    if (!ok) throw downloadFailure('音频文件下载失败', status);
    const bytes = fromBase64(body ?? '');
    if (!bytes?.length) throw new ClientApiError('UPSTREAM_UNAVAILABLE', '音频文件下载结果为空');
    return bytes.buffer;
  }

  const response = await fetchFromDevice(address, { method: 'GET', headers: {} }, timeoutMs, signal);
  if (!response.ok) throw downloadFailure(`音频文件下载失败（HTTP ${response.status}）`, response.status);
  return (await readBody(response, timeoutMs)).arrayBuffer();
}

/**
 * The code comes from the status alone, because no reply body is passed on: a 403 becomes
 * REQUEST_FAILED.
 */
function downloadFailure(message: string, status: number): ClientApiError {
  return new ClientApiError(inferApiErrorCode(status, null), message, { status });
}
