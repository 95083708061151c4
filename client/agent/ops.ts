/**
 * Everything that the persona can do, each operation defined once: the model calls it as a tool or by a
 * tag in its reply. Skills are listed beside them; they can be read but never run.
 */
import { asText, isRecord } from '../base/json.ts';
import { inOneLine } from '../base/text.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import { updateTurnTool } from '../chat/turn/trace.ts';
import type { FunctionTool } from '../providers/types.ts';
import { getCurrentConversation } from '../state/app-state.ts';
import type {
  Args,
  Executor,
  Manual,
  OperationContext,
  OperationDefinition,
  OperationEntry,
  OperationResult,
} from './operation.ts';
import { AgentRun } from './run.ts';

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
      // The page's own operations were compared with each other when they were defined.
      if (entry && (changes === ownChanges || !clashOf(entry, entries))) entries.set(name, entry);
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

/** The runs that a plug-in carries out an operation for. It may have other operations do a part of that. */
const servedByPlugins = new Set<AgentRun>();

async function execute(operation: OperationEntry, args: Args, context: OperationContext): Promise<OperationResult> {
  show(operation, args, context);
  const isOwn = ownChanges.get(operation.name)?.entry === operation;
  if (!isOwn) servedByPlugins.add(context.run);
  try {
    return resultOf(await operation.execute!(args, context));
  } finally {
    servedByPlugins.delete(context.run);
  }
}

/** What an operation has returned. Those of plug-ins may return anything. */
function resultOf(given: unknown): OperationResult {
  if (!isRecord(given)) return { ok: false, text: '没有返回结果' };
  return { ...given, ok: Boolean(given.ok), text: asText(given.text) };
}

/**
 * Runs an operation for a plug-in, in sight of the user, who can stop it. It also stops with the task that it is a part of,
 * as far as that is clear.
 */
async function runAlone(operation: (context: OperationContext) => Promise<OperationResult>): Promise<OperationResult> {
  const served = [...servedByPlugins].filter(({ signal }) => !signal.aborted);
  const [place, another] = new Set(served.map((task) => task.conversationId));
  const conversationId = (!another && place) || (getCurrentConversation()?.id ?? '');
  const run = new AgentRun({ conversationId, messageId: '' }, { isOfPlugin: true });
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

/**
 * The functions that change operations. They note in `changes` what they do, and which of a plug-in's scripts has called
 * them.
 */
export function changingOperations(changes: Changes, callingScript: () => string | undefined = () => undefined) {
  const note = (name: string, change: Change) => changes.set(name, { ...change, script: callingScript() });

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
