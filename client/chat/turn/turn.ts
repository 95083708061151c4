/** A turn: one user message on its way to a reply, and what it tells about that. */
import { isAbortError } from '../../base/errors/client-api-error.ts';
import { port } from '../../base/port.ts';
import { state, setVoiceState } from '../../state/app-state.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { speech, type TurnKey } from '../services.ts';
import {
  type TurnPhase,
  appendTurnReasoning,
  beginTurnTrace,
  createTurnTrace,
  keepTurnTrace,
  recordTurnPhase,
} from './trace.ts';

/** "dropped": the conversation was deleted meanwhile, and the reply with it. */
export type TurnOutcome = 'replied' | 'stopped' | 'failed' | 'dropped';

export type TurnNews =
  | { type: 'begin' }
  /**
   * A piece of the model's thoughts, or of the reply as the model wrote it, tags and voice script included.
   * `phase`: the stage of a two-stage reply.
   */
  | { type: 'reasoning' | 'text'; text: string; phase?: number }
  | { type: 'phase'; phase: TurnPhase }
  /** A retry, perhaps with another model: the text so far is void. `text` tells the user why it takes longer. */
  | { type: 'notice'; text: string }
  /** The reply is complete and will show with the first sound of its voice. It can't be stopped any more. */
  | { type: 'voice' }
  /** The reply is part of the conversation, and shows from now on. */
  | { type: 'commit'; message: ChatMessage; conversation: Conversation }
  /** The last event of every turn. `tools`: the agent goes on from here. `failure`: what the user should read. */
  | { type: 'end'; outcome: TurnOutcome; tools: boolean; failure?: unknown };

export type TurnEvent = TurnKey & TurnNews;

/** Screens listen here; the turn knows none of them. */
export const turnEvents = port<[TurnEvent]>('[Chat] 显示回合时出错:');

/** The abort handle of every running turn, by conversation and message. While there is one, the send buttons stop instead. */
export const activeReplyAborts = new Map<string, AbortController>();

export function stopAiReply(): void {
  if (activeReplyAborts.size === 0) return;
  for (const turn of activeReplyAborts.values()) turn.abort();
  speech.current?.stopActiveVoicePlayback();
  console.log('[Chat] 用户停止了 AI 回复');
}

/** Stops the replies to a conversation that is deleted. */
export function stopRepliesOf(conversationId: string): void {
  for (const [key, turn] of activeReplyAborts) if (key.startsWith(`${conversationId}:`)) turn.abort();
}

/** A turn can be stopped until it is released, and ends once. */
export class Turn implements TurnKey {
  readonly message: ChatMessage;
  readonly conversationId: string;
  readonly #key: string;
  readonly #abort = new AbortController();
  readonly #trace = createTurnTrace();
  /** Screens have shown words of the reply while the model wrote it. */
  isTyped = false;
  #outcome: TurnOutcome = 'dropped';
  #tools = false;
  #failure: unknown;

  constructor(message: ChatMessage, conversationId: string) {
    this.message = message;
    this.conversationId = conversationId;
    this.#key = `${conversationId}:${message.id}`;
  }

  get messageId(): string {
    return this.message.id;
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  isStop(failure: unknown): boolean {
    return this.signal.aborted || isAbortError(failure);
  }

  /** False while the same message is already being answered. */
  begin(): boolean {
    if (activeReplyAborts.has(this.#key)) return false;
    activeReplyAborts.set(this.#key, this.#abort);
    state.thinkingMessageId = this.message.id;
    showInVoiceState('thinking');
    beginTurnTrace(this.message.id, this.#trace);
    this.tell({ type: 'begin' });
    return true;
  }

  /** The trace holds the news before a screen hears of it. */
  tell(news: TurnNews) {
    if (news.type === 'reasoning') appendTurnReasoning(this.#trace, news.text, news.phase);
    if (news.type === 'text' || news.type === 'notice') this.isTyped = news.type === 'text';
    if (news.type === 'phase') recordTurnPhase(this.#trace, news.phase);
    turnEvents.call({ conversationId: this.conversationId, messageId: this.message.id, ...news });
  }

  /** Adds the reply and the trace to the conversation. The caller saves. */
  keep(reply: ChatMessage, conversation: Conversation) {
    conversation.messages.push(reply);
    this.#trace.done = !reply.toolCalls;
    keepTurnTrace(conversation, this.message.id);
  }

  /** The persona stops thinking, with a reply or without. */
  settle(outcome: TurnOutcome, { tools = false, failure }: { tools?: boolean; failure?: unknown } = {}) {
    this.#outcome = outcome;
    this.#tools = tools;
    this.#failure = failure;
    // The user may have written again meanwhile.
    const isOvertaken = [...activeReplyAborts.values()].some((running) => running !== this.#abort);
    if (isOvertaken) return;
    state.thinkingMessageId = null;
    showInVoiceState(outcome === 'failed' ? 'error' : 'idle');
  }

  /** From here on no stop reaches the turn, and the same message may be answered anew. */
  release() {
    // A retry by the user sends the picture again.
    if (this.#outcome !== 'failed' && this.#outcome !== 'stopped') delete this.message.imageRequestDataUrl;
    if (activeReplyAborts.get(this.#key) === this.#abort) activeReplyAborts.delete(this.#key);
  }

  end() {
    this.release();
    this.#trace.done = true;
    this.tell({ type: 'end', outcome: this.#outcome, tools: this.#tools, failure: this.#failure });
  }
}

/** While the user speaks, the state tells of the recording, which outlasts any turn. */
function showInVoiceState(turn: 'thinking' | 'idle' | 'error') {
  if (state.voiceState !== 'listening') setVoiceState(turn);
}

/** Runs something that happens beside the reply: its failure must not cost the user the reply. */
export function guarded(action: () => unknown) {
  try {
    action();
  } catch (error) {
    console.error('[Chat] 回复之外的动作出错:', error);
  }
}
