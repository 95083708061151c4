/** Set by the relay on replies from the provider, to tell them from the relay's own error messages. */
export const RELAYED_HEADER = 'X-Relayed';

/** POST /api/relay */
export interface RelayRequest {
  url: string;
  method: 'POST' | 'GET';
  headers: Record<string, string>;
  body?: string;
  /** Idle time-out: until the reply's headers arrive, and between two chunks of its body. */
  timeoutMs?: number;
  /** The ids of the user's messages that the page is having answered. */
  answering?: string[];
}

/** POST /api/relay/at-work, every few seconds while the persona does something on a page */
export interface PageAtWork {
  page: string;
  /** The ids of the user's messages for which she does it. */
  answering: string[];
}

/** For how long a page counts as at work after it has said so. Until then, no other page gets its messages. */
export const AT_WORK_MS = 7000;

export interface AtWorkAnswer {
  ok: boolean;
  /** Those of the messages that another page is at work on. */
  elsewhere?: string[];
}

/** The relay's reply when the provider couldn't be reached. */
export interface RelayFailure {
  ok: false;
  relayError: true;
  message: string;
  /** Whether the server's way to the web is to blame, such as the network or the user's proxy, and not the provider. */
  isHere: boolean;
}
