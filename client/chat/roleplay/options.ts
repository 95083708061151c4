import type { TextChunk } from '../../base/stream/consume.ts';
import type { FunctionTool, ReplyInfo } from '../../providers/types.ts';
import type { PromptOptions } from '../prompt/index.ts';

/** A piece of the reply; in a two-stage reply with its stage. */
export type ReplyChunk = TextChunk & { phase?: number };

/** The result of one stage of a two-stage reply. */
export interface TurnPhase {
  index: number;
  title: string;
  text: string;
  state: 'ok' | 'error';
}

/** A reply that reached the output limit, while it is requested once more. */
export interface UnfinishedReply {
  text: string;
  info: ReplyInfo;
}

export interface RoleplayCallOptions extends Omit<PromptOptions, 'model'> {
  /** The persona's model gets the picture itself, not a vision model's description. */
  directImage?: boolean;
  /** By default, the limits of role-play replies apply. */
  maxTokens?: number;
  signal?: AbortSignal | null;
  onDelta?: ((chunk: ReplyChunk) => void) | null;
  /** The request is repeated, for this reason. Text streamed so far is void, except for that of an unfinished reply. */
  onNotice?: ((reason: string, unfinished: UnfinishedReply | null) => void) | null;
  onPhase?: ((phase: TurnPhase) => void) | null;
  tools?: FunctionTool[];
  /** Whether a reply that asks for nothing to be done will be read. By default it is. */
  isRead?: (text: string) => boolean;
  replyInfo?: ReplyInfo;
}
