import type { Gap, ProviderRef } from '../gap.ts';
import { CAUSES } from './causes.ts';
import { inferApiErrorCode } from './reply-errors.ts';

type Details = Partial<Omit<ClientApiError, 'name' | 'code' | 'message'>>;

/** A failure of a provider or of the local server. `code` decides about alerts, retries and fallbacks. */
export class ClientApiError extends Error {
  override readonly name = 'ClientApiError';
  readonly code: string;
  /** The HTTP status, 0 when there was none. */
  readonly status: number = 0;
  readonly retryable: boolean = false;
  /** Whether the failed request had an image, which may be the cause. */
  imageHint = false;
  /** What the provider's configuration lacks. The request was then not sent. */
  readonly gap: Gap | null = null;
  /** The field in which the user can mend it: the empty one, or the one that was refused. */
  readonly field: Gap | null = null;
  /** The provider that was to be asked, where the caller can't know. */
  provider: ProviderRef | undefined;
  /** What the service said, in its own words. */
  readonly words: string = '';
  /** What the user has to do, in place of what the code tells. */
  readonly advice: string = '';
  /** What may help besides. */
  readonly hint: string = '';
  /** How long the service wants to be left alone before the next request; 0 if it hasn't said. */
  readonly retryAfterMs: number = 0;
  /** Whether the server's own way to the web is to blame. The message then says what to do. */
  readonly isHere: boolean = false;
  /** The model that the service has in place of one that it lacks. */
  successor = '';
  /** Whether the service runs on the user's own machines, where they decide how it is set up. */
  isOwnMachine = false;
  /** Whether the error has been logged in detail. Error handlers must not log it again. */
  providerLogged = false;

  constructor(code = 'UNKNOWN_ERROR', message = '', details: Details = {}) {
    super(message);
    Object.assign(this, details);
    this.code = code;
    this.gap ??= code === 'APP_KEY_MISSING' ? 'key' : null;
    this.field = this.gap ?? this.field ?? CAUSES[code]?.field ?? null;
  }
}

/** Whether an error comes from an abort. Every layer rethrows such errors unchanged. */
export function isAbortError(error: unknown): boolean {
  return (error as Error | null | undefined)?.name === 'AbortError';
}

/** How much of a message is searched for what it means. */
const MAX_SEARCHED = 2000;

/** Turns any failure into a `ClientApiError`, so that all are shown and handled alike. */
export function toClientApiError(error: unknown): ClientApiError {
  if (error instanceof ClientApiError) return error;
  const failure = error as { message?: unknown; status?: unknown } | null | undefined;
  const message = String(failure?.message ?? error ?? '').trim();
  // Some failures hold a whole answer.
  const text = message.slice(0, MAX_SEARCHED).toLowerCase();

  if (isAbortError(error) || /timeout|timed out|请求超时/.test(text)) {
    return new ClientApiError('REQUEST_TIMEOUT', message, { retryable: true });
  }
  // `fetch` throws a TypeError when there is no response. Its message differs between browsers.
  if (error instanceof TypeError || /failed to fetch|networkerror|network request failed/.test(text)) {
    return new ClientApiError('NETWORK_ERROR', message, { retryable: true });
  }
  if (/请先.*key|未.*key|key.*为空/s.test(text)) return new ClientApiError('APP_KEY_MISSING', message);

  const status = Number(failure?.status) || 0;
  const code = inferApiErrorCode(status, null, message);
  if (code === 'REQUEST_FAILED') return new ClientApiError('UNKNOWN_ERROR', message, { status });
  return new ClientApiError(code, message, { status, words: message });
}

/** The longest time for which a failed request waits to be sent again. */
const LONGEST_PAUSE_MS = 60_000;

/** The pause before the same model is asked again: as long as its service wants, within reason. */
export function pauseBeforeRetry(failure: unknown, usualMs: number): number {
  const { retryAfterMs } = toClientApiError(failure);
  return retryAfterMs > LONGEST_PAUSE_MS ? usualMs : Math.max(retryAfterMs, usualMs);
}
