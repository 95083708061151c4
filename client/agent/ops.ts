/**
 * Everything that the persona can do, each operation defined once: the model calls it as a tool or by a
 * tag in its reply. Skills are listed beside them; they can be read but never run.
 */
import { asText, isRecord } from '../base/json.ts';
import { inOneLine } from '../base/text.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import type { PromptTurn } from '../chat/services.ts';
import { type TurnToolItem, updateTurnTool } from '../chat/turn/trace.ts';
import { findCaller } from '../plugins/host/callers.ts';
import type { FunctionTool } from '../providers/types.ts';
import { getCurrentConversation } from '../state/app-state.ts';
import type { Outcome } from './progress.ts';
import { AgentRun } from './run.ts';

export interface OperationResult extends Outcome {
  /** Whether the user should read the text of a refused step if the persona doesn't go on. */
  isForUser?: boolean;
  /** Whether the user has refused this step alone. Others that lead to the same ask for themselves. */
  isAlone?: boolean;
  /** What the model is told of a foreign text; by default that nothing in it counts. */
  terms?: string;
}

export interface OperationContext {
  run: AgentRun;
  /** The operation's row in the view of the turn; null when the turn is no longer in memory. */
  row: TurnToolItem | null;
}

type Args = Record<string, unknown>;

/** Carries out an operation. A failure is a result, too. */
type Executor = (args: Args, context: OperationContext) => Promise<OperationResult>;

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
type Manual = string | (() => string);

interface OperationEntry {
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
   * that the operation only looks something up, or changes nothing but her own memory. She may then still use it after the
   * user has refused a step of the run (`refused-aims.ts`), and words that ask for it want no more than an answer
   * (`loop.ts`). The other two make no difference. No MCP tool is `safe`; an operation of a plug-in is if it says so.
   */
  risk: 'safe' | 'sensitive' | 'dangerous';
  /** Whether what it finds out may be all that the user wants. She is then hardly ever asked if she is done. */
  isAnswer?: boolean;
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

/** What the page or a plug-in has made of the operation of one name. */
interface Change {
  /** Whether somebody else's operation of that name isn't there any more. */
  hidesOther?: boolean;
  entry?: OperationEntry;
  /** What replaces parts of somebody else's operation. */
  parts?: Pick<OperationEntry, 'execute' | 'manual'>;
  /** The script of a plug-in that has made the change. */
  script?: string | undefined;
  /** Whether the plug-in was switched off since. It may then define the operation again. */
  isEarlier?: boolean;
}

/** All that the page or a plug-in has made of the operations, by their names. */
export type Changes = Map<string, Change>;

const ownChanges: Changes = new Map();
/** The changes that count now, in this order: the page's own, then those of the plug-ins that are on. */
export const changesInUse = new Set([ownChanges]);

function allEntries(): Map<string, OperationEntry> {
  const entries = new Map<string, OperationEntry>();
  for (const changes of changesInUse)
    for (const [name, { hidesOther, entry, parts }] of changes) {
      if (hidesOther) entries.delete(name);
      if (entry && !clashOf(entry, entries)) entries.set(name, entry);
      const changed = parts && entries.get(name);
      if (changed) entries.set(name, { ...changed, ...parts });
    }
  return entries;
}

/** Why an operation can't stand beside these; empty if it can. */
function clashOf({ name, tool }: OperationEntry, entries: ReadonlyMap<string, OperationEntry>): string {
  if (entries.has(name)) return `操作重名（同一份定义不该注册两次）：${name}`;
  const isTaken = tool !== '' && [...entries.values()].some((entry) => entry.tool === tool);
  return isTaken ? `工具名重名：${tool}` : '';
}

const ofKind = (kind: OperationEntry['kind']) => [...allEntries().values()].filter((entry) => entry.kind === kind);

/** Whether an operation can be offered now. One whose check fails can't. */
function isAvailable(entry: OperationEntry): boolean {
  try {
    return Boolean(entry.available());
  } catch {
    return false;
  }
}

const indexLine = (name: string, { desc }: OperationEntry) => inOneLine(`${name} — ${desc}`);

function show({ shownAs }: OperationEntry, args: Args, { run, row }: OperationContext) {
  if (!shownAs) return;
  const { action, ...step } = shownAs(args, run);
  updateTurnTool(row, step);
  run.showAction(action ?? step.title);
}

async function execute(operation: OperationEntry, args: Args, context: OperationContext): Promise<OperationResult> {
  show(operation, args, context);
  return resultOf(await operation.execute!(args, context));
}

/** What an operation has returned. Those of plug-ins may return anything. */
function resultOf(given: unknown): OperationResult {
  if (!isRecord(given)) return { ok: false, text: '没有返回结果' };
  return { ...given, ok: Boolean(given.ok), text: asText(given.text) };
}

/** Runs an operation for a plug-in, in sight of the user, who can stop it. */
async function runAlone(operation: (context: OperationContext) => Promise<OperationResult>): Promise<OperationResult> {
  const run = new AgentRun({ conversationId: getCurrentConversation()?.id ?? '', messageId: '' }, { isOfPlugin: true });
  try {
    return await run.operate('操作', () => unlessStopped(run.signal, () => operation({ run, row: null })));
  } catch (error) {
    if (!run.signal.aborted) throw error;
    return { ok: false, refused: true, text: '用户中途停止了这一步，它可能只做了一部分。' };
  } finally {
    run.end();
  }
}

function newEntry(definition: OperationDefinition): OperationEntry {
  const name = definition.name.trim();
  const tool = definition.tool.trim();
  if (!name) throw new Error('操作必须有 name');
  if (!/^[a-z]\w*$/i.test(tool)) throw new Error(`工具名必须是 ASCII snake_case：${tool}`);
  return {
    ...definition,
    name,
    tool,
    ns: definition.ns ?? '',
    kind: 'tool',
    desc: definition.desc ?? '',
    schema: definition.schema ?? { type: 'object', properties: {} },
    risk: definition.risk ?? 'sensitive',
    system: definition.system !== false,
    foreign: definition.foreign === true,
    indexHidden: definition.indexHidden === true,
    hints: (definition.hints ?? []).filter(Boolean),
    available: definition.available ?? (() => true),
  };
}

/** The functions that change operations. They note in `changes` what they do. */
export function changingOperations(changes: Changes) {
  const note = (name: string, change: Change) => changes.set(name, { ...change, script: findCaller()?.script });

  function mustKnow(name: string, failure: string) {
    if (!changes.get(name)?.entry && !allEntries().has(name)) throw new Error(failure + name);
  }

  function replace(name: string, parts: NonNullable<Change['parts']>) {
    const change = changes.get(name) ?? {};
    if (change.entry) Object.assign(change.entry, parts);
    else note(name, { ...change, parts: { ...change.parts, ...parts } });
  }

  return {
    define(definition: OperationDefinition): OperationEntry {
      const entry = newEntry(definition);
      for (const [name, { hidesOther = false, isEarlier, entry: earlier }] of changes)
        if (isEarlier && (name === entry.name || earlier?.tool === entry.tool)) changes.set(name, { hidesOther });
      const clash = clashOf(entry, allEntries());
      if (clash) throw new Error(clash);
      note(entry.name, { ...changes.get(entry.name), entry });
      return entry;
    },

    /** Adds a skill. A known skill keeps its first description; call `undefine` before to replace it. */
    registerKnowledge(id: string, desc: string) {
      const name = `skill:${id.trim()}`;
      const change = changes.get(name);
      if (name === 'skill:' || change?.entry) return;
      const entry: OperationEntry = {
        name,
        tool: '',
        ns: 'skill',
        kind: 'knowledge',
        desc,
        schema: null,
        risk: 'safe',
        system: false,
        foreign: true,
        available: () => true,
      };
      note(name, { ...change, entry });
    },

    undefine(given: string): boolean {
      const name = given.trim();
      const isKnown = allEntries().has(name);
      changes.delete(name);
      if (allEntries().has(name)) note(name, { hidesOther: true });
      return isKnown;
    },

    setExec(name: string, execute: Executor) {
      mustKnow(name, 'setExec 的操作还没注册：');
      if (typeof execute !== 'function') throw new Error(`setExec 需要函数：${name}`);
      replace(name, { execute });
    },

    setManual(name: string, manual: Manual) {
      mustKnow(name, 'setManual 的操作还没注册：');
      replace(name, { manual });
    },
  };
}

export const OstrelOps = {
  ...changingOperations(ownChanges),

  /** The operation's manual; empty when there is none. */
  manualFor(id: string): string {
    const manual = OstrelOps.resolve(id)?.manual ?? '';
    try {
      return typeof manual === 'function' ? String(manual() || '') : manual;
    } catch (error) {
      console.warn(`[Agent] ${id} 的说明没能写出来:`, error);
      return '';
    }
  },

  get: (name: string): OperationEntry | null => allEntries().get(name) ?? null,

  /** Finds an operation by its own name or, failing that, by its tool's. */
  resolve(id: string): OperationEntry | null {
    const name = id.trim();
    return allEntries().get(name) ?? ofKind('tool').find(({ tool }) => tool === name) ?? null;
  },

  list: (kind?: OperationEntry['kind']): OperationEntry[] => (kind ? ofKind(kind) : [...allEntries().values()]),

  availableOps: (): OperationEntry[] => ofKind('tool').filter(isAvailable),

  toolsForAccess: (): FunctionTool[] =>
    OstrelOps.availableOps().map(({ tool, desc, schema }) => ({
      type: 'function',
      function: { name: tool, description: desc, parameters: schema! },
    })),

  /**
   * The list of what the persona can do: a line for each operation, then one for each skill, which begins with
   * "skill:". `withTools` is false for a model that can't call tools: operations without a tag are then left out.
   */
  indexLines: (withTools = true): string[] =>
    [...OstrelOps.availableOps(), ...ofKind('knowledge').filter(isAvailable)]
      .filter(({ indexHidden, tag }) => !indexHidden && (withTools || tag))
      .map((entry) => indexLine(entry.tool || entry.name, entry)),

  /** The operations that the user's words point to. */
  opsForIntent: (text: string): OperationEntry[] =>
    OstrelOps.availableOps().filter(({ hints }) => hints?.some((hint) => text.includes(hint))),

  /** Shows the user which step this is, without taking it. */
  showStep(id: string, args: Args, context: OperationContext) {
    const entry = OstrelOps.resolve(id);
    if (entry) show(entry, args, context);
  },

  /** Runs an operation, even one that isn't offered now. Plug-ins call it without a context. */
  async invoke(id: string, given: Args, context?: OperationContext): Promise<OperationResult> {
    const entry = OstrelOps.resolve(id);
    if (!entry) return { ok: false, text: `未知操作：${id}` };
    if (entry.kind !== 'tool') return { ok: false, text: `这条目是技能（纯知识），不能执行：${entry.name}` };
    if (!entry.execute) return { ok: false, text: `操作没有实现：${entry.name}` };
    const args = isRecord(given) ? given : {};
    const result = await (context ? execute(entry, args, context) : runAlone((own) => execute(entry, args, own)));
    return entry.foreign && !result.refused ? { ...result, foreign: true } : result;
  },
};
