import type { Gap, ProviderRef } from '../gap.ts';

interface ClientApiErrorDetails {
  /** The HTTP status, 0 when there was none. */
  status?: number;
  retryable?: boolean;
  /** The failed request had an image, which may be the cause. */
  imageHint?: boolean;
  /** What the provider's configuration lacks. The request was not sent. */
  gap?: Gap | null;
  /** The provider whose configuration lacks it, where the caller can't know. */
  provider?: ProviderRef;
}

/** A failure of a provider or of the local server. `code` decides about alerts, retries and fallbacks. */
export class ClientApiError extends Error {
  override readonly name = 'ClientApiError';
  readonly code: string;
  readonly status: number;
  readonly retryable: boolean;
  imageHint: boolean;
  readonly gap: Gap | null;
  readonly provider: ProviderRef | undefined;
  /** Already logged in detail: error handlers must not log it again. */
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
