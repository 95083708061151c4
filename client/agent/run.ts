/** What the persona does for a message of the user, from her reply until she is done, stopped or superseded. */
import { newId } from '../base/ids.ts';
import { pause } from '../base/pause.ts';
import { port } from '../base/port.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import type { TurnKey } from '../chat/services.ts';
import { atWork } from '../platform/server/at-work.ts';
import { findConversation, state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { messagesIn } from '../state/conversation-records.ts';
import type { ChatMessage } from '../state/records.ts';
import { Progress } from './progress.ts';

/** The message of the user that began a run's task. */
export const messageOf = ({ conversationId, taskId }: AgentRun): ChatMessage | undefined =>
  messagesIn(conversationId).findLast(({ id }) => id === taskId);

/** What the user wanted with that message; empty for what the persona begins by herself. */
export const requestOf = (run: AgentRun): string => messageOf(run)?.text ?? '';

/** The same with all that the user has said in between. */
export const wishesOf = (run: AgentRun): string => [requestOf(run), run.interjection].filter(Boolean).join('\n');

/** The user's newest message in a conversation. */
export const newestMessageOf = (conversationId: string): ChatMessage | undefined =>
  messagesIn(conversationId).findLast(({ role }) => role === 'user');

/** What the user has written since that message, a line each. */
function wordsSince(conversationId: string, messageId: string): string {
  const messages = messagesIn(conversationId);
  const newer = messages.slice(messages.findLastIndex(({ id }) => id === messageId) + 1);
  return newer.flatMap(({ role, text }) => (role === 'user' ? text : [])).join('\n');
}

/** The runs that are doing something, oldest first. */
const runs = new Set<AgentRun>();

/** A run has begun, has ended, or has come to its next step. */
export const agentRunsChanged = port<[]>('[Agent] 显示进度时出错:');

/** The user stops what the persona does in a conversation. */
export const runStopped = port<[conversationId: string]>('[Agent] 停止时出错:');

interface RunOptions {
  isOfPlugin?: boolean;
  /** An interrupted run whose task goes on with this one. */
  takesUp?: AgentRun | undefined;
}

/** How long a picture still shows what is on a screen. */
const PICTURE_MS = 60_000;

export class AgentRun implements TurnKey {
  /** The conversation that gets the results. Empty for what a plug-in does while none is open. */
  readonly conversationId: string;
  /** The user's message that is answered; empty for what the persona begins by herself. */
  readonly messageId: string;
  /** The one that began the task. */
  readonly taskId: string;
  /** The newest message of the user that the run takes into account. Another one supersedes it. */
  readonly latestMessageId: string;
  /** The same for the run that began the task. */
  readonly firstMessageId: string;
  /** What the user has said since the task was first interrupted, if it was. */
  readonly interjection: string;
  /** Whether a plug-in has begun the run. The persona doesn't know of such a run, and no conversation mentions it. */
  readonly isOfPlugin: boolean;
  /** How the task goes. */
  readonly progress: Progress;
  /** Whether the user has stopped the run over another app of the phone. */
  isStoppedElsewhere = false;
  /** Whether nobody goes on with the task here: another page has it, or the user doesn't want it any more. */
  isGivenUp = false;
  /** What the model is to see with the run's next request. */
  #picture = { dataUrl: '', takenAt: 0 };
  /** The number of the current step. */
  step = 0;
  /** Names the reply whose operations are being carried out. */
  reply = newId('reply', 6);
  /** What the persona is doing, in words for the user. */
  action = '';
  /** Whether its operation can't begin before somebody else is done. */
  isHeldUp = false;

  readonly #stop = new AbortController();
  readonly #over = new AbortController();
  #isOperating = false;
  #isThinking = false;
  readonly #firstStep: number;

  constructor({ conversationId, messageId }: TurnKey, { isOfPlugin = false, takesUp }: RunOptions = {}) {
    this.conversationId = conversationId;
    this.messageId = messageId;
    this.taskId = takesUp?.taskId ?? messageId;
    this.isOfPlugin = isOfPlugin;
    const isSameTurn = takesUp?.messageId === messageId;
    this.latestMessageId = (!isSameTurn && messageId) || (newestMessageOf(conversationId)?.id ?? '');
    this.firstMessageId = takesUp?.firstMessageId ?? this.latestMessageId;
    this.interjection = takesUp ? wordsSince(conversationId, this.firstMessageId) : '';
    this.progress = takesUp?.progress ?? new Progress();
    this.step = this.#firstStep = takesUp?.step ?? 0;
  }

  /** Aborted when the user stops the run: its operation ends at once, and no other follows. */
  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  /** Aborted when the run ends, is stopped, or a newer message supersedes it: the model isn't asked any more. */
  get over(): AbortSignal {
    return this.#over.signal;
  }

  /** Whether the run itself has done or asked anything yet. */
  get hasBegun(): boolean {
    return this.step > this.#firstStep;
  }

  /** The operation that is being carried out; empty while the persona thinks. */
  get operation(): string {
    return this.#isOperating ? this.action : '';
  }

  /** Whether the user has written again before the run was done, and hasn't stopped it. */
  get isInterrupted(): boolean {
    return this.over.aborted && isSuperseded(this) && !this.signal.aborted && !this.isGivenUp;
  }

  /** Whether the run is over, and so is its last operation. */
  get hasEnded(): boolean {
    return this.over.aborted && !this.#isOperating;
  }

  /** Begins the next step with a thought. The operation that follows belongs to the same step. */
  think() {
    this.#begin('正在思考下一步', true);
    this.#isThinking = true;
    this.reply = newId('reply', 6);
  }

  /**
   * Carries out an operation in sight of the user. Even in a superseded run, an operation that has begun goes on to its
   * end, and the user can stop it.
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

  /** Waits before the model is asked, in sight of the user. Rejects once the run is over. */
  wait(ms: number, reason = this.action): Promise<void> {
    return this.waitFor(reason, () => pause(ms));
  }

  /** Waits for something in sight of the user, also before an operation does anything. Rejects once the run is over. */
  async waitFor(reason: string, event: () => Promise<void>) {
    const { action } = this;
    const isOperating = this.#isOperating;
    this.#isOperating = false;
    this.isHeldUp = isOperating;
    this.#begin(reason, false);
    await unlessStopped(this.over, event);
    this.over.throwIfAborted();
    this.#isOperating = isOperating;
    this.isHeldUp = false;
    this.showAction(action);
  }

  /** Lets the model see a picture with the run's next request. */
  attachPicture(dataUrl: string) {
    this.#picture = { dataUrl, takenAt: Date.now() };
  }

  /** The picture for this request, which alone gets it; empty when there is none, or it is too old. */
  takePicture(): string {
    const { dataUrl, takenAt } = this.#picture;
    this.#picture = { dataUrl: '', takenAt: 0 };
    return Date.now() - takenAt > PICTURE_MS ? '' : dataUrl;
  }

  /** Tells the user in more detail what is going on. */
  showAction(action: string) {
    this.action = action;
    agentRunsChanged.call();
  }

  /** Ends the run once the current operation is done. */
  end() {
    this.#over.abort();
    this.#leaveWhenOver();
  }

  giveUp() {
    this.isGivenUp = true;
    this.end();
  }

  stop() {
    runStopped.call(this.conversationId);
    this.#stop.abort();
    this.#isOperating = false;
    this.end();
  }

  #begin(action: string, isNextStep: boolean) {
    if (this.signal.aborted) return;
    if (isNextStep) this.step += 1;
    runs.add(this);
    atWork.add(this);
    this.showAction(action);
  }

  #leaveWhenOver() {
    if (!this.over.aborted || this.#isOperating || !runs.delete(this)) return;
    atWork.delete(this);
    agentRunsChanged.call();
  }
}

/**
 * The runs to show. A persona who has said that she is done is only asked whether that is so, which is nothing to look
 * at.
 */
export const workingRuns = (): AgentRun[] =>
  [...runs].filter(({ operation, progress }) => operation || !progress.looksDone);

/** The same without those of plug-ins. */
export const ownRuns = (): AgentRun[] => workingRuns().filter(({ isOfPlugin }) => !isOfPlugin);

/**
 * The run that the user should see: the newest in the open conversation, or else the newest of all. Who does something
 * comes before who is held up.
 */
export function shownRun(): AgentRun | null {
  const working = workingRuns().sort((one, other) => Number(other.isHeldUp) - Number(one.isHeldUp));
  return (
    working.findLast(({ conversationId }) => conversationId === state.currentConversationId) ?? working.at(-1) ?? null
  );
}

/** The conversation in which a run goes on, in words for the user; empty for the open one. */
export const placeOf = ({ conversationId }: AgentRun): string =>
  ['', state.currentConversationId].includes(conversationId)
    ? ''
    : `在「${findConversation(conversationId)?.title}」里`;

/** Whether the user has written again since a run has begun. */
export function isSuperseded({ conversationId, latestMessageId }: AgentRun): boolean {
  const newest = newestMessageOf(conversationId);
  return latestMessageId !== '' && newest !== undefined && newest.id !== latestMessageId;
}

export const supersededRuns = (): AgentRun[] => [...runs].filter(isSuperseded);

/** The runs of a conversation that are doing something. */
export const runsIn = (conversationId: string): AgentRun[] =>
  [...runs].filter((run) => run.conversationId === conversationId);

/** Stops all runs of a conversation at once, and returns them. `isElsewhere`: as in `isStoppedElsewhere`. */
export function stopRuns(conversationId: string, isElsewhere = false): AgentRun[] {
  const stopped = runsIn(conversationId);
  for (const run of stopped) {
    run.isStoppedElsewhere = isElsewhere;
    run.stop();
  }
  return stopped;
}

export function stopAllRuns() {
  for (const run of runs) run.stop();
}

// The runs of a deleted conversation stop.
changes.conversations.add(() => {
  for (const { conversationId } of runs)
    if (conversationId && !findConversation(conversationId)) stopRuns(conversationId);
});
