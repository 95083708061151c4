import { isAbortError } from '../../base/errors/coerce.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { ChatMessage } from '../../state/records.ts';
import { turnEvents, type TurnNews, type TurnOutcome } from './events.ts';
import { activeReplyAborts } from './running.ts';

/** One user message on its way to a reply. It can be stopped until it is released, and ends once. */
export class Turn {
  readonly message: ChatMessage;
  readonly conversationId: string;
  readonly #key: string;
  readonly #abort = new AbortController();
  #outcome: TurnOutcome = 'dropped';
  #tools = false;

  constructor(message: ChatMessage, conversationId: string) {
    this.message = message;
    this.conversationId = conversationId;
    this.#key = `${conversationId}:${message.id}`;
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
    this.tell({ type: 'begin' });
    return true;
  }

  tell(news: TurnNews) {
    turnEvents.call({ conversationId: this.conversationId, messageId: this.message.id, ...news });
  }

  /** The thinking is over, with a reply or without. */
  settle(outcome: TurnOutcome, tools = false) {
    this.#outcome = outcome;
    this.#tools = tools;
    state.thinkingMessageId = null;
    state.voiceState = outcome === 'failed' ? 'error' : 'idle';
    changes.voiceState.call();
  }

  /** From here on no stop reaches the turn, and the same message may be answered anew. */
  release() {
    // Whoever asks again sends the picture again.
    if (this.#outcome !== 'failed' && this.#outcome !== 'stopped') delete this.message.imageRequestDataUrl;
    if (activeReplyAborts.get(this.#key) === this.#abort) activeReplyAborts.delete(this.#key);
  }

  end() {
    this.release();
    this.tell({ type: 'end', outcome: this.#outcome, tools: this.#tools });
  }
}
