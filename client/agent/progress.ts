/**
 * How a task goes: what its steps have brought, and whether the persona therefore goes on, waits, is asked once more or
 * stops.
 */
import { fingerprint } from '../../common/fingerprint.ts';
import type { ChatMessage } from '../state/records.ts';
import { asksUser } from './asks-user.ts';
import { leavesOpen } from './leaves-open.ts';
import { ScreenEffects } from './screen-effects.ts';

/** A task ends after this many failures without anything new between them, but not before she could read the first. */
const AGENT_STALL_FUSE = 3;
/** It ends after this many replies of which a step was refused, without anything new between them. */
const AGENT_REFUSAL_FUSE = 3;
/** It ends after this many in all: between its tries, a model may look at something new each time. */
const AGENT_REFUSALS_MAX = 6;
/**
 * It ends after this many steps that only repeated known results. The persona may be waiting for a download, but some
 * models repeat a step for ever, and each time costs money.
 */
const AGENT_REPEAT_FUSE = 30;
/** It ends after this many touches of the phone's screen that brought nothing new there. Who waits only looks. */
const AGENT_VAIN_FUSE = 5;
/**
 * The pause before a repeated step is this long times the square of the repetitions so far: the first ones are hardly
 * held up, and all 30 take half an hour.
 */
const REPEAT_PAUSE_MS = 200;
/** The most replies in a row without any operation that are answered with a nudge, as long as nothing is done. */
const AGENT_NARRATION_NUDGE_LIMIT = 3;

/** The answer of a persona who has nothing to add to her last words. */
const NOTHING_MORE = /^\s*“?好的?[”。！～\s]*$/;

/** A result without what makes it no news: a clock, a counter, or the name that a service gives to each request. */
const lastingPart = (text: string) =>
  text.replace(/[\w-]{20,}/g, (word) => (/\d/.test(word) ? '0' : word)).replace(/\d+/g, '0');

type Args = Record<string, unknown>;

export interface RefusedStep {
  name: string;
  args: Args;
}

export interface Step {
  /** The operation, or the words of a tag that names none. */
  name: string;
  args?: Args;
  /** The step in a line, to remind the model. Missing when there was nothing to carry out. */
  line?: string;
  /** Whether what the step has found out may be all that the user wants, as with a search. */
  isAnswer?: boolean;
}

/** What has come of a step. */
export interface Outcome {
  ok: boolean;
  /** What the model reads about the result. */
  text: string;
  /** What of the text can be news, if not all: a vision model describes the same picture in other words each time. */
  news?: string;
  /** What the model should write instead, after a failure. The user never sees it, since they know no tags. */
  advice?: string;
  /** Whether only some of the steps in one call were taken. */
  isPartial?: boolean;
  /** Nobody has refused the step or tried it: one that it builds on has failed. That one alone counts as a failure. */
  leftOut?: boolean;
  /** The user didn't allow the operation, or stopped it. */
  refused?: boolean;
  /** Whether a failure shows her what she needs for another try. */
  leadsOn?: boolean;
  /**
   * Whether others have written the text, such as that of a web page: the model then reads it as material. False only
   * for words of this program alone. When missing, the text may still name something of others, such as a file.
   */
  foreign?: boolean;
  /** As in a `ChatMessage`. */
  tellable?: ChatMessage['tellable'];
}

function inWords({ ok, refused, leftOut, isPartial }: Outcome): string {
  if (isPartial) return '只做成了一部分';
  if (ok) return '成功';
  if (refused) return '没有得到允许，没有执行';
  return leftOut ? '没有执行' : '没有成功';
}

/** Why a task can't go on. */
export type Ending =
  | { why: 'failures'; failures: Outcome[] }
  | { why: 'refusals' }
  | { why: 'vain touches'; touches: number }
  | { why: 'repetition'; steps: number };

export class Progress {
  /** The steps so far with their results, a line each, to remind the model. */
  readonly record: string[] = [];
  /** The steps that the user has refused since they last spoke. */
  readonly refusals: RefusedStep[] = [];
  /** What the user has allowed until the task ends, such as a site, or refused until they speak, each by its own key. */
  readonly consents = new Map<string, boolean>();
  readonly startedAt = Date.now();
  /** Whether she has run or written something: what she reads from then on may be her own work. */
  hasWritten = false;
  /** The letters of all private things that she has told the web: what she reads there from then on may repeat them. */
  told = '';
  /** What the persona has promised, but nobody will do. She hasn't been told yet. */
  readonly brokenPromises: Outcome[] = [];
  /** Reasons of failures in the words of others. The model was told, but no message of the conversation says so. */
  foreignFailure = '';
  /** What she does on the phone's screen: a game goes on without any new words. */
  readonly screen = new ScreenEffects();
  /** Whether the persona has asked the user something. They can answer only with their next message. */
  hasAsked = false;
  /** Whether one of the steps has succeeded. */
  hasSucceeded = false;

  /** The failures since a step last brought something new. */
  #failures: Outcome[] = [];
  /** Of how many replies these are. She reads them only once all steps of a reply are taken, and may then do better. */
  #failedReplies = 0;
  /** Of how many replies since then a step was refused. */
  #refusedReplies = 0;
  /** Of how many in all, since the user last spoke. */
  #allRefusedReplies = 0;
  /** How many steps have succeeded since then, but only with known results. */
  #repeatedSteps = 0;
  /** The steps so far, each with its result. The same pair again is nothing new. */
  readonly #known = new Set<string>();
  /** Whether one of the steps may have left something to do. */
  #mayBeUnfinished = false;
  #hasBegun = false;
  /** Whether she has tried more than to find something out. */
  #hasTriedToAct = false;
  /** How many replies in a row have asked for no operation. */
  #wordsInARow = 0;
  /** Whether the last words that the user has read leave open what has come of the task. */
  #isLeftOpen = false;
  /** Whether these words ask the user something. */
  #endsWithQuestion = false;
  /** Whether she hasn't acted since the user said something in between. */
  #isInterrupted = false;
  #mayRetry = true;

  /** Notes what has come of a step. */
  noteStep({ name, args, line, isAnswer = false }: Step, result: Outcome) {
    const { ok, refused, leftOut, text, news = text } = result;
    this.#hasBegun = true;
    this.#isInterrupted = false;
    this.#wordsInARow = 0;
    if (line) this.record.push(`${line}：${inWords(result)}`);
    // What wasn't tried is neither a failure nor a success of the model.
    if (refused || leftOut) return;
    this.hasSucceeded ||= ok;
    this.#mayRetry ||= ok;
    this.#hasTriedToAct ||= !isAnswer;
    this.#mayBeUnfinished ||= ok && !isAnswer;
    const outcome = fingerprint(JSON.stringify([name, args, lastingPart(news), this.screen.shown]));
    if (!ok) this.#failures.push(result);
    else if (this.#known.has(outcome)) this.#repeatedSteps += 1;
    else {
      this.#failures = [];
      this.#failedReplies = this.#refusedReplies = this.#repeatedSteps = 0;
    }
    this.#known.add(outcome);
  }

  /** Notes that all steps of a reply have been taken. */
  noteResults(results: readonly Outcome[]) {
    if (results.some(({ refused }) => refused)) {
      this.#refusedReplies += 1;
      this.#allRefusedReplies += 1;
    }
    if (this.#failures.some((failure) => results.includes(failure))) this.#failedReplies += 1;
  }

  /** Notes a reply that came after the steps so far. `acts`: it asks for more. `words`: what the user reads of it. */
  noteReply(acts: boolean, words: string) {
    this.#wordsInARow = acts ? 0 : this.#wordsInARow + 1;
    this.#isLeftOpen = !acts && leavesOpen(words, this.hasSucceeded);
    this.#endsWithQuestion = !acts && asksUser(words);
  }

  /** Notes that the user has said something in between. Her answer to that is no end of the task. */
  noteInterjection() {
    this.#wordsInARow = 0;
    this.#isLeftOpen = this.#isInterrupted = true;
    // They may think better of what they have refused.
    this.refusals.length = 0;
    this.#refusedReplies = this.#allRefusedReplies = 0;
    for (const [key, isAllowed] of this.consents) if (!isAllowed) this.consents.delete(key);
  }

  /**
   * Whether the user should read a reply that asks for no operation. If the persona says several times that she is done,
   * the first time is enough.
   */
  isWorthReading(words: string): boolean {
    if ((this.isSaidToBeDone || this.#isLeftOpen) && NOTHING_MORE.test(words)) return false;
    return !this.looksDone || asksUser(words);
  }

  /** Whether the persona's last words have asked for no operation, and she is only asked whether she is done. */
  get isSaidToBeDone(): boolean {
    return this.#wordsInARow > 0;
  }

  /** The same, and the user takes her for done, too: she hasn't announced anything more. */
  get looksDone(): boolean {
    return this.isSaidToBeDone && !this.#isLeftOpen;
  }

  /** Whether a task has begun, and the user waits for more of it. */
  get isUnderWay(): boolean {
    return this.#hasBegun && !this.looksDone;
  }

  /** Whether the user has refused a step, and nothing has worked since. */
  get wasJustRefused(): boolean {
    return this.#refusedReplies > 0;
  }

  /** Why the task ends here; null while it may go on. */
  get ending(): Ending | null {
    if (this.#failures.length >= AGENT_STALL_FUSE && this.#failedReplies > 1)
      return { why: 'failures', failures: this.#failures };
    if (this.#refusedReplies >= AGENT_REFUSAL_FUSE || this.#allRefusedReplies >= AGENT_REFUSALS_MAX)
      return { why: 'refusals' };
    const { vainTouches } = this.screen;
    if (vainTouches >= AGENT_VAIN_FUSE) return { why: 'vain touches', touches: vainTouches };
    return this.#repeatedSteps >= AGENT_REPEAT_FUSE ? { why: 'repetition', steps: this.#repeatedSteps } : null;
  }

  /** How long to wait before the next step: the longer, the more often nothing has changed. */
  get pauseMs(): number {
    return this.isSaidToBeDone ? 0 : REPEAT_PAUSE_MS * this.#repeatedSteps ** 2;
  }

  /**
   * Whether the persona should be asked, after words without any operation, if she is really done. That costs as much as
   * a step. `isAskedToAct` tells whether the user wants more than an answer.
   */
  isWorthAsking(isAskedToAct: () => boolean): boolean {
    // She waits for the user, or accepts their refusal. A nudge would answer in their place.
    if (this.#endsWithQuestion || this.wasJustRefused) return false;
    const hasOnlyPromised = this.#known.size === 0;
    // The user may have called the task off, and she has just been asked to go on if not.
    if (hasOnlyPromised || (this.#isInterrupted && !this.#isLeftOpen)) return false;
    // That a search has found nothing is an answer, too.
    if (!this.hasSucceeded)
      return (this.#hasTriedToAct || this.#isLeftOpen) && this.#wordsInARow <= AGENT_NARRATION_NUDGE_LIMIT;
    return this.#wordsInARow === 1 && (this.#mayBeUnfinished || isAskedToAct());
  }

  /** Whether a failed operation may be tried once more. Each success allows it again. */
  takeRetry(): boolean {
    const mayRetry = this.#mayRetry;
    this.#mayRetry = false;
    return mayRetry;
  }
}
