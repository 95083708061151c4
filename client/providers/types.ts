import type { OnDelta } from '../base/stream/consume.ts';
import type { Thoughts, ToolCall } from '../state/records.ts';

export type ContentPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } };

/** A message in the shape of chat completions. Each wire format translates it. */
export interface RequestMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  content: string | ContentPart[];
  /** On assistant messages: the calls that the model made. */
  tool_calls?: RequestToolCall[];
  /** On tool messages: the call that this answers. */
  tool_call_id?: string;
  /** The id of the answered call under its name in stored messages, which plug-ins may pass on unchanged. */
  toolCallId?: string;
  /** On assistant messages: what the model thought, which goes back to its own service and to no other. */
  thoughts?: Thoughts;
}

export interface RequestToolCall {
  id: string;
  type: 'function';
  /** The arguments are JSON text. */
  function: { name: string; arguments: string };
}

export interface FunctionTool {
  type: 'function';
  function: { name: string; description?: string; parameters?: object };
}

/** What a chat call reports besides its text. The caller owns the record and may reuse it. */
export interface ReplyInfo {
  toolCalls: ToolCall[];
  finishReason: string;
  /** Whether the request went without tools, because the gateway refuses them. */
  toolsSkipped: boolean;
  reasoning: string;
  /** Why the model declined, in its own words; empty when it didn't, or gave no reason. */
  refusal: string;
  /** The output limit of the request; null for the provider's default. */
  outputLimit: number | null;
  /** The service that the reasoning may go back to, by its host; empty when it doesn't go back. */
  service: string;
  /** The size of the prompt as the service counts it; 0 if it doesn't say. */
  promptTokens: number;
}

export function freshReplyInfo(): ReplyInfo {
  return {
    toolCalls: [],
    finishReason: '',
    toolsSkipped: false,
    reasoning: '',
    refusal: '',
    outputLimit: null,
    service: '',
    promptTokens: 0,
  };
}

export interface ChatCallOptions {
  thinking?: boolean;
  thinkingEffort?: string;
  temperature?: number;
  topP?: number;
  /** The output limit; without one, the provider's default applies. */
  maxTokens?: number | null;
  timeoutMs?: number;
  signal?: AbortSignal | null;
  onDelta?: OnDelta | null;
  /** Called with each piece of a streamed reply, also with those of a tool call. */
  onProgress?: (() => void) | undefined;
  tools?: FunctionTool[];
  replyInfo?: ReplyInfo;
  /** Whether the request may go out in other forms if nobody understands why it is refused. By default, it may. */
  mayGuess?: boolean;
  /** Whether the reply may be streamed; false turns streaming off. */
  stream?: boolean;
}

/**
 * The model that a request goes to, with its address and key. The members are named like the settings, since plug-ins
 * may pass a whole settings record.
 */
export interface ChatTarget {
  apiFormat: string;
  baseUrl: string;
  model: string;
  apiKey: string;
  /** The provider's id. The single configuration of older versions has none. */
  providerId?: string;
  /** What the user has to add or choose before the model can be asked. */
  missing?: 'provider' | 'model';
}

/** Asks in its wire format and returns the reply's text, which is empty only beside tool calls. */
export type ChatAdapter = (messages: RequestMessage[], options: ChatCallOptions, target: ChatTarget) => Promise<string>;
