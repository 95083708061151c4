import type { Gap, ProviderRef } from '../gap.ts';
import { lookupTable } from '../json.ts';
import { inferApiErrorCode } from './reply-errors.ts';

interface ClientApiErrorDetails {
  /** The HTTP status, 0 when there was none. */
  status?: number;
  retryable?: boolean;
  /** Whether the failed request had an image, which may be the cause. */
  imageHint?: boolean;
  /** What the provider's configuration lacks. The request was then not sent. */
  gap?: Gap | null;
  /** The field that the user has to change, where the code doesn't say so. */
  field?: Gap | null;
  /** The provider that was to be asked, where the caller can't know. */
  provider?: ProviderRef;
  /** What the service said, in its own words. */
  words?: string;
  /** What else the user can do, where the code alone doesn't tell. With a `field`, also if that is null, it's certain. */
  advice?: string;
  retryAfterMs?: number;
  /** What the user reads in place of this error, which callers tell apart by its code. */
  cause?: ClientApiError;
  /** Whether the server's own way to the web is to blame. The message then says what to do. */
  isHere?: boolean;
}

/** What the user has to change after a refusal. */
const REFUSED_FIELDS = lookupTable<Gap>({
  APP_KEY_INVALID: 'key',
  KEY_FOR_CODING: 'key',
  BAD_HEADER: 'key',
  APP_BAD_URL: 'baseUrl',
  MODEL_NOT_FOUND: 'model',
  MODEL_NOT_IN_PLAN: 'model',
  ASR_STREAMING_UNSUPPORTED: 'model',
});

/** A failure of a provider or of the local server. `code` decides about alerts, retries and fallbacks. */
export class ClientApiError extends Error {
  override readonly name = 'ClientApiError';
  readonly code: string;
  readonly status: number;
  readonly retryable: boolean;
  imageHint: boolean;
  readonly gap: Gap | null;
  /** The field in which the user can mend it: the empty one, or the one that was refused. */
  readonly field: Gap | null;
  provider: ProviderRef | undefined;
  readonly words: string;
  readonly advice: string;
  /** Whether the advice stands in place of what the code would have the user do. */
  readonly isAdviceCertain: boolean;
  /** How long the service wants to be left alone before the next request; 0 if it hasn't said. */
  readonly retryAfterMs: number;
  readonly isHere: boolean;
  /** The model that the service has in place of one that it lacks. */
  successor = '';
  /** Whether the service runs on the user's own machines, where they decide how it is set up. */
  isOwnMachine = false;
  /** Whether the error has been logged in detail. Error handlers must not log it again. */
  providerLogged = false;

  constructor(code = 'UNKNOWN_ERROR', message = '', details: ClientApiErrorDetails = {}) {
    const {
      status = 0,
      retryable = false,
      imageHint = false,
      gap = code === 'APP_KEY_MISSING' ? 'key' : null,
      field,
      provider,
      words = '',
      advice = '',
      retryAfterMs = 0,
      isHere = false,
      cause,
    } = details;
    super(message, cause && { cause });
    this.code = code;
    this.status = status;
    this.retryable = retryable;
    this.imageHint = imageHint;
    this.gap = gap;
    this.field = gap ?? (field === undefined ? (REFUSED_FIELDS[code] ?? null) : field);
    this.provider = provider;
    this.words = words;
    this.advice = advice;
    this.isAdviceCertain = advice !== '' && field !== undefined;
    this.retryAfterMs = retryAfterMs;
    this.isHere = isHere;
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
