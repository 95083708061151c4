import type { StreamFormat } from '../../base/stream/consume.ts';
import type { ChatApiFormat } from '../../state/config/formats.ts';
import type { ToolCall } from '../../state/records.ts';
import type { ChatCallOptions, ChatTarget, RequestMessage } from '../types.ts';

/**
 * Everything that is particular to one wire format: how it is asked, how it streams, thinks, fails and lists its
 * models. Nothing in here sends; `request.ts` and `models/model-list.ts` do.
 */
export interface WireFormat extends StreamFormat {
  id: ChatApiFormat;

  // The request

  /** The URL below which the service's paths lie, made from the base URL that the user entered. */
  root(baseUrl: string): string;
  chatPath: string;
  /** The headers that carry the key. An empty key is not sent. */
  headers(key: string): Record<string, string>;
  buildBody(messages: RequestMessage[], options: ChatCallOptions, target: ChatTarget): RequestBody;
  /** The fields that switch thinking on or off. `effort` is the vendor's word for the level, null where none was chosen. */
  thinkingFields(thinking: boolean, effort: string | null): RequestBody;
  /** Gateways differ in what they accept: a refused field is left out and the request repeated. */
  tolerant: boolean;
  /** Required fields, which stay even when a gateway refuses them. */
  needs: readonly string[];

  // The reply

  /** Reads a plain reply; a streamed one arrives in the same shape. */
  readReply(payload: any): ModelReply;
  texts: { keyMissing: string; failed: string; malformed: string };

  // The list of models

  /** Requests for the list at this endpoint, the preferred one first. */
  listModels(endpoint: string, key: string): ListRequest[];
  /** Requests by which a service shows that it speaks this format. Missing where another format's would find it, too. */
  detect?(baseUrl: string, key: string): ListRequest[];
}

/** The members of a request's body in their order; undefined ones are not sent. */
export type RequestBody = Record<string, unknown>;

interface ModelReply {
  content: unknown;
  reasoning: string;
  toolCalls: ToolCall[];
  finishReason: string;
}

interface ListRequest {
  url: string;
  headers: Record<string, string>;
}
