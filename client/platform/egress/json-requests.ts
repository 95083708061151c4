import { unlessStopped } from '../../base/unless-stopped.ts';
import { getNativeByokHttpPlugin } from '../edition.ts';
import type { ByokHttpReply } from '../phone-shell.ts';
import { fetchWithTimeout } from './fetch-with-timeout.ts';
import { detectLocalRelay, explainLoss, relayRequest, type ProviderRequest } from './relay.ts';
import { readResult, toResult, type EgressResult } from './result.ts';

export interface PostOptions {
  /** The longest gap without data, before the reply and within it. */
  timeoutMs?: number;
  signal?: AbortSignal | null;
}

/** An abort ends the wait at once, and also the request, except in the phone shell, which can't cancel it. */
export function postJsonFromDevice(
  url: string,
  body: unknown,
  headers: Record<string, string> = {},
  { timeoutMs = 120_000, signal }: PostOptions = {},
): Promise<EgressResult> {
  return unlessStopped(signal, async () => {
    const plugin = getNativeByokHttpPlugin();
    if (plugin?.post) return fromPlugin(await plugin.post({ url, headers, body: providerJson(body), timeoutMs }));
    return send(url, jsonPost(body, headers), timeoutMs, signal);
  });
}

export async function getJsonFromDevice(
  url: string,
  headers: Record<string, string> = {},
  timeoutMs = 20_000,
): Promise<EgressResult> {
  const plugin = getNativeByokHttpPlugin();
  if (plugin?.get) return fromPlugin(await plugin.get({ url, headers, asText: true, timeoutMs }));
  return send(url, { method: 'GET', headers }, timeoutMs);
}

/** The caller's headers may replace the content type. */
export function jsonPost(body: unknown, headers: Record<string, string>): ProviderRequest {
  return { method: 'POST', headers: { 'Content-Type': 'application/json', ...headers }, body: providerJson(body) };
}

/** Providers refuse a request with half a surrogate pair, which web pages and tools may hold, and then each one that quotes it. */
const providerJson = (body: unknown) =>
  JSON.stringify(body, (_, value) => (typeof value === 'string' ? value.replace(/\p{Surrogate}/gu, '\uFFFD') : value));

async function send(
  url: string,
  request: ProviderRequest,
  timeoutMs: number,
  signal?: AbortSignal | null,
): Promise<EgressResult> {
  const relay = await detectLocalRelay();
  // Aborted during the detection: send nothing.
  signal?.throwIfAborted();
  const reply = relay
    ? relayRequest(url, request, timeoutMs, signal)
    : fetchWithTimeout(url, request, timeoutMs, signal).then((response) => readResult(response, timeoutMs));
  return reply.catch(explainLoss);
}

function fromPlugin({ ok, status = 0, body = '' }: ByokHttpReply): EgressResult {
  return toResult(Boolean(ok), status, body);
}
