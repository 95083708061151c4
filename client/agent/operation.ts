/** What an operation of the persona is: its tool, its tag, its manual, and what it does. */
import type { PromptTurn } from '../chat/services.ts';
import type { TurnToolItem } from '../chat/turn/trace.ts';
import type { Outcome } from './progress.ts';
import type { AgentRun } from './run.ts';

export interface OperationResult extends Outcome {
  /** Whether the user should read the text of a refused step if the persona doesn't go on. */
  isForUser?: boolean;
  /** Whether the user has refused this step alone. Others that lead to the same ask for themselves. */
  isAlone?: boolean;
  /** Whether a series ends with this step although it has succeeded, as after an app that isn't to be seen yet. */
  endsSeries?: boolean;
  /** What the model is told of a foreign text; by default that nothing in it counts. */
  terms?: string;
  /** For how long nobody has changed the file that the text comes from. */
  unchangedForMs?: number | undefined;
  /** What she has asked for, if that failed. Of her own tags, a conversation keeps nothing. */
  asked?: string;
}

export interface OperationContext {
  run: AgentRun;
  /** The operation's row in the view of the turn; null when the turn is no longer in memory. */
  row: TurnToolItem | null;
}

export type Args = Record<string, unknown>;

/** Carries out an operation. A failure is a result, too. */
export type Executor = (args: Args, context: OperationContext) => Promise<OperationResult>;

/** What the user sees of a step while it runs. */
interface ShownStep {
  /** The kind, title and summary of the step's row in the view of the turn. */
  kind: string;
  title: string;
  summary: string;
  /** The text of the run bar; by default the title. */
  action?: string;
}

/** A tag that can't be carried out as it stands. */
export interface UnreadTag {
  failure: string;
  /** What the model should write instead, as in an `OperationResult`. */
  advice?: string;
  /** The content of the tag. */
  words?: string;
}

/** What the user reads in place of a step that their settings forbid. */
export interface ForbiddenTag {
  notice: string;
}

/** How an operation is asked for in the words of a tag, such as "写文件 a.txt|春". */
export interface TagWords {
  /**
   * The words that replace the tool's name, which models also write into tags: "save_file a.txt" becomes "保存文件 a.txt".
   */
  usual: string;
  /** Matches the words at the start of the tag that choose this operation. No two operations share any. */
  start: RegExp;
  /** Reads the arguments from `rest`, the text after these words. An operation without arguments needs no reader. */
  read?(rest: string): { args: Args } | ForbiddenTag | UnreadTag;
}

/**
 * The text that explains an operation to the model. A function is called each time, for facts that change while the
 * page is open.
 */
export type Manual = string | (() => string);

export interface OperationEntry {
  name: string;
  /** The name that the model calls; empty for skills. */
  tool: string;
  /** The operation's group. It decides nothing, nor does `system`: both are there for plug-ins to read. */
  ns: string;
  kind: 'tool' | 'knowledge';
  /** A description in one line, sent with every request. */
  desc: string;
  schema: object | null;
  /**
   * No safety switch: whether the user is asked first, the executor decides, and on this computer the server. `safe` says
   * that the operation only looks something up, or changes nothing but her own memory. She may then still use it on a
   * file that she mustn't change (`refused-steps.ts`), and words that ask for it want no more than an answer
   * (`loop.ts`). The other two make no difference. No MCP tool is `safe`; an operation of a plug-in is if it says so.
   */
  risk: 'safe' | 'sensitive' | 'dangerous';
  /** Whether what it finds out may be all that the user wants. She is then hardly ever asked if she is done. */
  isAnswer?: boolean;
  /**
   * Whether its steps build on each other, such as presses on a screen. After one has failed, the later ones of the same
   * reply aren't taken: they would meet something else than the persona expects.
   */
  isSeries?: boolean;
  system: boolean;
  /** Whether others have written the operation's description and whatever it returns. */
  foreign: boolean;
  /** Whether anybody may know what a step brings, such as a web page; by default it is the user's own affair. */
  isPublic?(args: Args): boolean;
  /** Whether the operation is offered as a tool only, since the model isn't taught any tag for it. */
  indexHidden?: boolean;
  /** The tags for models that can't call tools, one a line. Missing when only the tool's name works as a tag. */
  tag?: string;
  /** Words of the user that make the prompt include the manual, where tools may not work. */
  hints?: string[];
  tagWords?: TagWords;
  /** Whether the operation is offered now. Executors check for themselves. */
  available(): boolean;
  manual?: Manual;
  /** The prompt's section about this operation, which is asked for even while it isn't offered; may be empty. */
  promptText?(turn: PromptTurn): string;
  /** Tells a persona who has only talked to act, where the user's request asks for this operation; else it is empty. */
  remindOf?(request: string): string;
  /** What the user sees of a step; by default the tool's name and its arguments. */
  shownAs?(args: Args, run: AgentRun): ShownStep;
  execute?: Executor;
}

export type OperationDefinition = Pick<OperationEntry, 'name' | 'tool'> &
  Partial<Omit<OperationEntry, 'name' | 'tool' | 'kind'>>;
