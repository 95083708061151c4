/** What the persona does for a message of the user, from her reply until she is done, stopped or superseded. */
import { port } from '../base/port.ts';
import type { TurnKey } from '../chat/services.ts';
import { findConversation, state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';

/** The runs that are doing something, oldest first. */
const runs = new Set<AgentRun>();

/** A run has begun, ended, or come to its next step. */
export const agentRunsChanged = port<[]>('[Agent] 显示进度时出错:');

export class AgentRun implements TurnKey {
  /** The conversation that the results go to. Empty for what a plug-in does while none is open. */
  readonly conversationId: string;
  /** The user's message; empty for what the persona begins by herself. */
  readonly messageId: string;
  /** A plug-in has begun the run. The persona knows nothing of it, and the conversation tells nothing. */
  readonly isOfPlugin: boolean;
  /** How many steps have failed since one last brought something new. */
  failedSteps = 0;
  /** How many steps have succeeded since then, each with a result that was known. */
  repeatedSteps = 0;
  /** Steps together with their results: taken again, they bring nothing new. */
  readonly known = new Set<string>();
  /** How many replies in a row have only talked. */
  narrationStreak = 0;
  /** The persona has asked the user something, who can answer only with the next message. */
  hasAsked = false;
  /** Whether a failed operation may be tried once more. After each success, it may again. */
  mayRetry = true;
  /** Why scheduled tasks that the persona has promised don't exist. She has yet to hear of it. */
  readonly taskFailures: { text: string; advice: string }[] = [];
  /** Why an operation failed, in the words of others: the model was told, but no message of the conversation says so. */
  foreignFailure = '';
  /** One of the run's operations has succeeded. */
  hasSucceeded = false;
  /** What was done so far and what came of it, a line each. The model is reminded of it. */
  readonly record: string[] = [];
  /** The number of the current step. */
  step = 0;
  /** What is going on, in the user's words. */
  action = '';

  readonly #stop = new AbortController();
  readonly #over = new AbortController();
  #isOperating = false;
  #isThinking = false;

  constructor({ conversationId, messageId }: TurnKey, isOfPlugin = false) {
    this.conversationId = conversationId;
    this.messageId = messageId;
    this.isOfPlugin = isOfPlugin;
  }

  /** Aborted when the user stops the run: its operation ends at once, and no other follows. */
  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  /** Aborted also when the run ends or a newer message supersedes it: no model is asked any more. */
  get over(): AbortSignal {
    return this.#over.signal;
  }

  /** The operation that is being carried out right now; empty while the persona thinks. */
  get operation(): string {
    return this.#isOperating ? this.action : '';
  }

  /** The next step begins with a thought, and the operation that follows belongs to it. */
  think() {
    this.#begin('正在思考下一步', true);
    this.#isThinking = true;
  }

  /**
   * Brings an operation to its end in sight of the user. That holds also for a superseded run: what was begun
   * stays stoppable.
   */
  async operate<T>(action: string, operation: () => Promise<T>): Promise<T> {
    this.#begin(action, !this.#isThinking);
    this.#isThinking = false;
    this.#isOperating = true;
    try {
      return await operation();
    } finally {
      this.#isOperating = false;
      this.#leaveWhenOver();
    }
  }

  /** Tells the user more exactly what is going on. */
  tell(action: string) {
    this.action = action;
    agentRunsChanged.call();
  }

  /** Ends the run after the operation that is under way. */
  end() {
    this.#over.abort();
    this.#leaveWhenOver();
  }

  stop() {
    this.#stop.abort();
    this.#isOperating = false;
    this.end();
  }

  #begin(action: string, isNextStep: boolean) {
    if (this.signal.aborted) return;
    if (isNextStep) this.step += 1;
    runs.add(this);
    this.tell(action);
  }

  #leaveWhenOver() {
    if (!this.over.aborted || this.#isOperating || !runs.delete(this)) return;
    agentRunsChanged.call();
  }
}

/** After her closing words the persona is only asked whether she is done, which is nothing to look at. */
export const workingRuns = (): AgentRun[] => [...runs].filter(({ narrationStreak }) => narrationStreak === 0);

/** The run that the user should see: the newest in the open conversation, or else the newest of all. */
export function shownRun(): AgentRun | null {
  const working = workingRuns();
  return (
    working.findLast(({ conversationId }) => conversationId === state.currentConversationId) ?? working.at(-1) ?? null
  );
}

/** Tells the user where a run goes on; empty when that is the open conversation. */
export const placeOf = ({ conversationId }: AgentRun): string =>
  ['', state.currentConversationId].includes(conversationId)
    ? ''
    : `在「${findConversation(conversationId)?.title}」里`;

/** Ends the runs of a conversation, but for an operation that has begun. */
export function supersedeRuns(conversationId: string) {
  for (const run of runs) if (run.conversationId === conversationId) run.end();
}

/** Stops all runs of a conversation at once, and returns them. */
export function stopRuns(conversationId: string): AgentRun[] {
  const stopped = [...runs].filter((run) => run.conversationId === conversationId);
  for (const run of stopped) run.stop();
  return stopped;
}

export function stopAllRuns() {
  for (const run of runs) run.stop();
}

// A deleted conversation takes its runs along.
changes.conversations.add(() => {
  for (const { conversationId } of runs)
    if (conversationId && !findConversation(conversationId)) stopRuns(conversationId);
});
