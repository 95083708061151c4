import type { StreamFormat } from '../../base/stream/consume.ts';
import type { ChatApiFormat } from '../../state/config/formats.ts';
import type { ToolCall } from '../../state/records.ts';
import type { ChatCallOptions, ChatTarget, RequestMessage } from '../types.ts';
import type { RequestBody, Wish } from './wishes.ts';

/**
 * All that is specific to one wire format: requests, streaming, thinking, errors and the list of models. A format sends
 * nothing; `call-chat.ts` and `models/model-list.ts` do.
 */
export interface WireFormat extends StreamFormat {
  id: ChatApiFormat;

  // The request

  /** The URL to which paths are appended, from the base URL that the user has entered. */
  root(baseUrl: string): string;
  chatPath: string;
  /** The headers that carry the key. An empty key gives no header. */
  headers(key: string): Record<string, string>;
  /** The members that every request has. */
  buildBody(messages: RequestMessage[], target: ChatTarget): RequestBody;
  /** All else that is asked for. `effort` is the vendor's word for the level of thinking, null where none was chosen. */
  wishes(options: ChatCallOptions, effort: string | null, target: ChatTarget): Wish[];
  /** Whether a model's thoughts go back to its service with the conversation. */
  returnsThoughts: boolean;

  // The reply

  /** Reads a complete reply. A streamed reply is first brought into the same shape. */
  readReply(payload: any): ModelReply;
  texts: { keyMissing: string; failed: string; malformed: string };

  // The list of models

  /** Requests for the list at this endpoint, the preferred one first. */
  listModels(endpoint: string, key: string): ListRequest[];
  /**
   * Requests whose answers show that a service speaks this format. A format without them is never chosen for a new
   * provider.
   */
  detect?(baseUrl: string, key: string): ListRequest[];
}

export interface ModelReply {
  content: unknown;
  reasoning: string;
  /** What the model says in place of a reply when it declines. */
  refusal: string;
  toolCalls: ToolCall[];
  finishReason: string;
}

interface ListRequest {
  url: string;
  headers: Record<string, string>;
}
