/** A turn: from a user message to its reply, with the events that tell screens how it goes. */
import { isAbortError } from '../../base/errors/client-api-error.ts';
import { port } from '../../base/port.ts';
import { answering } from '../../platform/egress/relay.ts';
import { atWork } from '../../platform/server/at-work.ts';
import { state, setVoiceState } from '../../state/app-state.ts';
import { messagesHere } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { speech, type TurnKey } from '../services.ts';
import {
  type TurnPhase,
  type TurnTrace,
  appendTurnReasoning,
  beginTurnTrace,
  createTurnTrace,
  keepTurnTrace,
  recordTurnPhase,
  turnTrace,
} from './trace.ts';

/** "dropped": the conversation was deleted meanwhile, and the reply with it. */
export type TurnOutcome = 'replied' | 'stopped' | 'failed' | 'dropped';

export type TurnNews =
  | { type: 'begin' }
  /**
   * A piece of the model's thoughts or of its reply, which still contains tags and the voice script. `phase` is the
   * stage of a two-stage reply.
   */
  | { type: 'reasoning' | 'text'; text: string; phase?: number }
  | { type: 'phase'; phase: TurnPhase }
  /**
   * Tells the user why the reply takes longer; empty when that is over. The text so far is void: mostly, the reply is
   * requested again, perhaps from another model.
   */
  | { type: 'notice'; text: string }
  /** The reply is complete and will show with the first sound of its voice. It can't be stopped any more. */
  | { type: 'voice' }
  /** The reply is part of the conversation and shows from now on. */
  | { type: 'commit'; message: ChatMessage; conversation: Conversation }
  /**
   * The turn has ended; no other event follows. `tools`: the agent goes on from here. `failure`: what the user should
   * read.
   */
  | { type: 'end'; outcome: TurnOutcome; tools: boolean; failure?: unknown };

export type TurnEvent = TurnKey & TurnNews;

/** The events of all turns, for screens. */
export const turnEvents = port<[TurnEvent]>('[Chat] 显示回合时出错:');

/** The abort handle of every running turn, by conversation and message. */
export const activeReplyAborts = new Map<string, AbortController>();

export function stopAiReply(): void {
  if (activeReplyAborts.size === 0) return;
  for (const turn of activeReplyAborts.values()) turn.abort();
  speech.current?.stopActiveVoicePlayback();
  console.log('[Chat] 用户停止了 AI 回复');
}

const repliesOf = (conversationId: string) =>
  [...activeReplyAborts].flatMap(([key, turn]) => (key.startsWith(`${conversationId}:`) ? [turn] : []));

/** Whether a reply in this conversation is running. */
export const isReplying = (conversationId: string | null): boolean =>
  conversationId !== null && repliesOf(conversationId).length > 0;

/** Stops the running replies of a deleted conversation. */
export function stopRepliesOf(conversationId: string): void {
  for (const turn of repliesOf(conversationId)) turn.abort();
}

/** One turn. The user can stop it until it is released. */
export class Turn implements TurnKey {
  readonly message: ChatMessage;
  readonly conversationId: string;
  readonly #key: string;
  readonly #abort = new AbortController();
  readonly #trace: TurnTrace;
  /** Whether screens have shown words of the reply while the model wrote it. */
  isTyped = false;
  #outcome: TurnOutcome = 'dropped';
  #tools = false;
  #failure: unknown;

  constructor(message: ChatMessage, conversationId: string) {
    this.message = message;
    this.conversationId = conversationId;
    this.#trace = createTurnTrace(turnTrace(message));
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

  /** Begins the turn. Returns false if the same message is already being answered. */
  begin(): boolean {
    if (activeReplyAborts.has(this.#key)) return false;
    activeReplyAborts.set(this.#key, this.#abort);
    answering.add(this.messageId);
    atWork.add(this);
    state.thinkingMessageId = this.message.id;
    showInVoiceState('thinking');
    beginTurnTrace(this.message.id, this.#trace);
    this.emit({ type: 'begin' });
    return true;
  }

  /** Records an event in the trace, then sends it to the screens. */
  emit(news: TurnNews) {
    if (news.type === 'reasoning') appendTurnReasoning(this.#trace, news.text, news.phase);
    if (news.type === 'text' || news.type === 'notice') this.isTyped = news.type === 'text';
    if (news.type === 'phase') recordTurnPhase(this.#trace, news.phase);
    turnEvents.call({ conversationId: this.conversationId, messageId: this.message.id, ...news });
  }

  /** Adds the reply and the trace to the conversation. The caller saves. */
  keep(reply: ChatMessage, conversation: Conversation) {
    messagesHere(conversation).push(reply);
    // The reply says how things are. Whatever it begins is noted anew.
    delete conversation.underWay;
    this.#trace.done = !reply.toolCalls;
    keepTurnTrace(conversation, this.message.id);
  }

  /** Notes the outcome of the turn, and stops showing that the persona thinks. */
  settle(outcome: TurnOutcome, { tools = false, failure }: { tools?: boolean; failure?: unknown } = {}) {
    this.#outcome = outcome;
    this.#tools = tools;
    this.#failure = failure;
    // The user may have written again, and another turn is still thinking.
    const isOvertaken = [...activeReplyAborts.values()].some((running) => running !== this.#abort);
    if (isOvertaken) return;
    state.thinkingMessageId = null;
    showInVoiceState(outcome === 'failed' ? 'error' : 'idle');
  }

  /** Ends the user's chance to stop the turn. The same message may be answered anew. */
  release() {
    if (activeReplyAborts.get(this.#key) !== this.#abort) return;
    activeReplyAborts.delete(this.#key);
    answering.delete(this.messageId);
    atWork.delete(this);
  }

  end() {
    this.release();
    this.#trace.done = true;
    this.emit({ type: 'end', outcome: this.#outcome, tools: this.#tools, failure: this.#failure });
  }
}

/** Shows the turn's state to the user, except while they speak: then the state belongs to the recording. */
function showInVoiceState(turn: 'thinking' | 'idle' | 'error') {
  if (state.voiceState !== 'listening') setVoiceState(turn);
}

/** Runs an action beside the reply. Its failure must not cost the user the reply. */
export function guarded(action: () => unknown) {
  try {
    action();
  } catch (error) {
    console.error('[Chat] 回复之外的动作出错:', error);
  }
}
