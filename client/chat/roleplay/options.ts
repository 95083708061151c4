import type { TextChunk } from '../../base/stream/chunks.ts';
import type { PromptOptions } from '../prompt/index.ts';
import type { FunctionTool, ReplyInfo } from '../types.ts';

/** A piece of the reply; in a two-stage reply with its stage. */
export type ReplyChunk = TextChunk & { phase?: number };

/** What one stage of a two-stage reply brought. */
export interface TurnPhase {
  index: number;
  title: string;
  text: string;
  state: 'ok' | 'error';
}

/** A reply that lacked room, while it is asked for once more. */
export interface UnfinishedReply {
  text: string;
  info: ReplyInfo;
}

export interface RoleplayCallOptions extends PromptOptions {
  /** The picture is for the persona's model itself; no other model describes it. */
  directImage?: boolean;
  /** Without it, the limits of role-play replies hold. */
  maxTokens?: number;
  /** How long one request may take in all. */
  deadlineMs?: number;
  signal?: AbortSignal | null;
  onDelta?: ((chunk: ReplyChunk) => void) | null;
  /** The model is asked anew, for this reason. What has streamed so far is void, but for a reply that only lacks its end. */
  onNotice?: ((reason: string, unfinished: UnfinishedReply | null) => void) | null;
  onPhase?: ((phase: TurnPhase) => void) | null;
  tools?: FunctionTool[];
  replyInfo?: ReplyInfo;
}
