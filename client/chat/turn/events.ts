import { port } from '../../base/port.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import type { TurnPhase } from '../roleplay/options.ts';

export type { TurnPhase } from '../roleplay/options.ts';

/** Which turn it is: one user message of one conversation. */
export interface TurnKey {
  conversationId: string;
  messageId: string;
}

/** "dropped": the conversation was deleted meanwhile, and the reply with it. */
export type TurnOutcome = 'replied' | 'stopped' | 'failed' | 'dropped';

export type TurnNews =
  | { type: 'begin' }
  /**
   * A piece of the model's thoughts, or of the reply as it wrote it, tags and voice script included.
   * `phase`: the stage of a two-stage reply.
   */
  | { type: 'reasoning' | 'text'; text: string; phase?: number }
  | { type: 'phase'; phase: TurnPhase }
  /** The model is asked again, or another one: the text so far is void, and the user reads why it takes longer. */
  | { type: 'notice'; text: string }
  /** The reply is complete and will be committed with the first sound of its voice. It can't be stopped any more. */
  | { type: 'voice' }
  /** The reply stands in the conversation and is about to be saved. */
  | { type: 'commit'; message: ChatMessage; conversation: Conversation }
  /** The last event of every turn. `tools`: the agent goes on from here. */
  | { type: 'end'; outcome: TurnOutcome; tools: boolean };

/** What a turn tells whoever shows it. The driver knows no screen. */
export type TurnEvent = TurnKey & TurnNews;

export const turnEvents = port<[TurnEvent]>('[Chat] 显示回合时出错:');
