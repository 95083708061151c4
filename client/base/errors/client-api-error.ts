import type { Gap, ProviderRef } from '../gap.ts';

/** What may be said about a failure besides its code and message. */
export interface ClientApiErrorDetails {
  /** The HTTP status, 0 when there was none. */
  status?: number;
  retryable?: boolean;
  /** The failed request carried an image, so the user's alert may speak of images. */
  imageHint?: boolean;
  /** What the settings lack, so that nothing was sent. */
  gap?: Gap | null;
  /** Who lacks it, where the caller can't know. */
  provider?: ProviderRef;
}

/**
 * Every failure of a provider or of the local server that reaches the user.
 * Alerts, retries and fallbacks are chosen by `code`.
 */
export class ClientApiError extends Error {
  override readonly name = 'ClientApiError';
  readonly code: string;
  readonly status: number;
  readonly retryable: boolean;
  imageHint: boolean;
  readonly gap: Gap | null;
  readonly provider: ProviderRef | undefined;
  /** The log already holds the details; whoever handles the failure writes no second line. */
  providerLogged = false;

  constructor(code = 'UNKNOWN_ERROR', message = '', details: ClientApiErrorDetails = {}) {
    const {
      status = 0,
      retryable = false,
      imageHint = false,
      gap = code === 'APP_KEY_MISSING' ? 'key' : null,
      provider,
    } = details;
    super(message);
    this.code = code;
    this.status = status;
    this.retryable = retryable;
    this.imageHint = imageHint;
    this.gap = gap;
    this.provider = provider;
  }
}
