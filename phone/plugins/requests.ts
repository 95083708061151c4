/*
 * Sends requests from Node with `fetch` and returns each reply as one string: text for `post`, and
 * base64 for `get` unless `asText` is set.
 */
import type { ByokHttpReply, PhonePlugins } from '../../client/platform/phone/shell.ts';

/** Requests to providers. They can't be stopped, and answer when the whole reply is there. */
export const requests: NonNullable<PhonePlugins['ByokHttp']> = {
  post({ url, headers: given, body, timeoutMs }) {
    const headers = new Headers(given);
    // Without this, `fetch` would label a string body as text/plain.
    if (!headers.has('content-type')) headers.set('content-type', 'application/json');
    return send(url, { method: 'POST', headers, body }, timeoutMs);
  },
  get: ({ url, headers = {}, asText, timeoutMs }) => send(url, { headers }, timeoutMs, asText ? 'utf8' : 'base64'),
};

async function send(
  url: string,
  request: RequestInit,
  timeoutMs: number,
  encoding: 'utf8' | 'base64' = 'utf8',
): Promise<ByokHttpReply & { contentType: string }> {
  // The time limit also covers reading the body. A 404 doesn't throw, it gives `ok: false`.
  const response = await fetch(url, { ...request, signal: AbortSignal.timeout(timeoutMs) });
  const body = Buffer.from(await response.arrayBuffer()).toString(encoding);
  return { ok: response.ok, status: response.status, body, contentType: response.headers.get('content-type') ?? '' };
}
