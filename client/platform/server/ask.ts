/** Asks the page's own server: `askServer` for a record, `fetchFromServer` for anything else. */
import { isRecord, parseJson } from '../../base/json.ts';
import { HAS_EMBEDDED_SERVER } from '../edition.ts';
import { turnedAway } from './admission.ts';
import { compareClocks } from './clock.ts';
import { admission, sendWithinReach } from './contact.ts';
import { blameServer, sendToServer } from './send.ts';

/** A request's options. Without a `signal`, the whole answer has to be there within 30 seconds; null lets it take any time. */
export interface ServerRequest extends RequestInit {
  headers?: Record<string, string>;
  /** What to post as JSON. */
  json?: object | undefined;
}

/** The longest wait for an answer: a connection that was lost may never say so. */
const ANSWER_MS = 30_000;

/** Fetches whatever lies at a route, also a refusal. Rejects with a message for the user when nobody answers. */
export async function fetchFromServer(route: string, { json, ...request }: ServerRequest = {}): Promise<Response> {
  const post = json && {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...request.headers },
    body: JSON.stringify(json),
  };
  // Whoever waits longer than usual would do so in vain if nobody is there.
  const send = request.signal === undefined ? sendToServer : sendWithinReach;
  const askedAt = Date.now();
  const response = await send(route, {
    signal: AbortSignal.timeout(ANSWER_MS),
    ...request,
    ...post,
  }).catch(blameServer);
  compareClocks(response, askedAt);
  if (response.status === 401 || response.status === 403) turnedAway.call();
  return response;
}

/** Reads the record that the server has answered; null when it is something else, such as a proxy's page. */
export async function recordIn<Answer>(response: Response): Promise<Answer | null> {
  const answer: unknown = parseJson(await response.text().catch(blameServer));
  return isRecord(answer) ? (answer as Answer) : null;
}

interface Reply {
  ok: boolean;
  /** What the user should read. A refusal always has it. */
  message?: string;
  code?: string;
}

/** Asks for a record. All that isn't a success has `ok: false` and a reason. Rejects with a message when nobody answers. */
export async function askServer<Answer extends Reply>(route: string, request?: ServerRequest): Promise<Answer> {
  const response = await fetchFromServer(route, { cache: 'no-store', ...request });
  const answer = await recordIn<Answer>(response);
  if (response.ok && answer?.ok === true) return answer;
  const failure = response.ok && !answer ? '本机服务没有返回有效内容' : `HTTP ${response.status}`;
  return { ...answer, ok: false, message: answer?.message || failure } as Answer;
}

/** Asks while the page stands still, for plug-ins, which can't wait. Null without an answer, always so in the phone app. */
export function askServerNow(route: string): { status: number; text: string } | null {
  // Nobody could end this request, and the page would stand still.
  if (HAS_EMBEDDED_SERVER || admission() === 'unreachable') return null;
  const request = new XMLHttpRequest();
  try {
    request.open('GET', route, false);
    request.send();
  } catch {
    return null;
  }
  return { status: request.status, text: request.responseText };
}

/** What stands for a missing answer where the caller treats that as a refusal. */
export const unanswered = (): Reply => ({ ok: false, message: '没有回应（服务没在运行？）' });

/** Sends a package to be installed. */
export const sendPackage = <Answer extends Reply>(
  route: string,
  zip: Blob,
  name: string,
  // Only the user knows how long is too long for a large package.
  signal: AbortSignal | null = null,
): Promise<Answer | Reply> =>
  askServer<Answer>(`${route}?name=${encodeURIComponent(name)}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/zip' },
    body: zip,
    signal,
  }).catch(unanswered);
