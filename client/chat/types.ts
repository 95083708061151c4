import type { OnDelta } from '../base/stream/consume.ts';
import type { ToolCall } from '../state/records.ts';
import type { Settings } from '../state/settings/defaults.ts';

export type ContentPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } };

/** A message as every caller builds it, in the shape of chat completions. The adapters translate it. */
export interface RequestMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  content: string | ContentPart[];
  /** Assistant: the calls that the model made. */
  tool_calls?: RequestToolCall[];
  /** Tool: the call that this answers. */
  tool_call_id?: string;
  /** The same by its name in stored messages, which plug-ins may hand on. */
  toolCallId?: string;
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

/** What a chat call reports besides its text. The caller owns the record and may use it again. */
export interface ReplyInfo {
  toolCalls: ToolCall[];
  finishReason: string;
  /** Tools were offered, but the gateway refuses them. */
  toolsSkipped: boolean;
  reasoning: string;
}

export function freshReplyInfo(): ReplyInfo {
  return { toolCalls: [], finishReason: '', toolsSkipped: false, reasoning: '' };
}

export interface ChatCallOptions {
  thinking?: boolean;
  thinkingEffort?: string;
  temperature?: number;
  topP?: number;
  /** Without it the provider decides how long a reply may get. */
  maxTokens?: number | null;
  timeoutMs?: number;
  signal?: AbortSignal | null;
  onDelta?: OnDelta | null;
  tools?: FunctionTool[];
  replyInfo?: ReplyInfo;
  /** False asks for the whole reply at once; by default it is streamed. */
  stream?: boolean;
}

/** The settings with the address, format, model and key of one request, and the provider whose they are. */
export type ChatRequestSettings = Settings & { providerId?: string };

/** Sends one request in its wire format and gives the reply's text, empty only beside tool calls. */
export type ChatAdapter = (
  messages: RequestMessage[],
  options: ChatCallOptions,
  settings: ChatRequestSettings,
) => Promise<string>;
