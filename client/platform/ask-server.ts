/** Asks the page's own server, whose answers are records. */
import { isRecord, parseJson } from '../base/json.ts';
import { fetchOwn } from './admission.ts';

interface Reply {
  ok: boolean;
  /** For the user. A refusal always has one. */
  message?: string;
  code?: string;
}

/** A connection that was lost may never say so. */
const ANSWER_MS = 30_000;

/** Rejects when nobody answers. */
export async function ask<Answer extends Reply>(address: string, request?: RequestInit): Promise<Answer> {
  const response = await fetchOwn(address, {
    cache: 'no-store',
    signal: AbortSignal.timeout(ANSWER_MS),
    ...request,
  });
  const reply = parseJson(await response.text());
  const answer = isRecord(reply) ? (reply as Answer) : null;
  if (response.ok && answer?.ok === true) return answer;
  const failure = response.ok && !answer ? '本机服务没有返回有效内容' : `HTTP ${response.status}`;
  return { ...answer, ok: false, message: answer?.message || failure } as Answer;
}

/** The browser's own words for it are English. */
export const unanswered = (): Reply => ({ ok: false, message: '没有回应（服务没在运行？）' });

/** Has a package installed. */
export const sendPackage = <Answer extends Reply>(
  route: string,
  zip: Blob,
  name: string,
  signal?: AbortSignal,
): Promise<Answer | Reply> =>
  ask<Answer>(`${route}?name=${encodeURIComponent(name)}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/zip' },
    body: zip,
    // Only the user knows how long is too long for a large package.
    signal: signal ?? null,
  }).catch(unanswered);
