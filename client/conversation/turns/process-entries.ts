/** The texts in the view of a turn's process, row by row. */
import { parseJson } from '../../base/json.ts';
import { cutEnd } from '../../base/text.ts';
import type { TimelineEntry, ToolState, TurnToolItem, TurnTrace } from '../../chat/turn/trace.ts';

/**
 * The longest summary, in characters, that a row shows before it is cut.
 */
const MAX_SUMMARY = 80;

export interface ProcessEntry {
  /**
   * Names the row from one drawing to the next: the id of the timeline entry, or the tool's own
   * key when the rows come from the list of tools.
   */
  key: string;
  /** A text that changes whenever the row looks different. */
  version: string;
  /** The kind of step, which selects the icon. */
  kind: string;
  state: string;
  title: string;
  summary: string;
  duration: string;
  /** The persona's thoughts, which may still grow. */
  reasoning?: string;
  /** The details of the row; a function, since only an open row needs them. */
  details: () => ProcessDetail[];
}

/**
 * One labelled block of an open row, with either a text or a list of arguments.
 */
export interface ProcessDetail {
  label: string;
  text?: string;
  args?: ProcessArg[];
}

export interface ProcessArg {
  key: string;
  value: string;
}

/** The summary above the rows, in pieces. */
export function processSummary(trace: TurnTrace, withReasoning: boolean): string[] {
  const count = (test: (entry: TimelineEntry) => boolean) => trace.timeline.filter(test).length;
  // Blank thoughts get no row, so they aren't counted here either.
  const thoughts = withReasoning ? count((entry) => entry.kind === 'reasoning' && /\S/.test(entry.text)) : 0;
  const phases = count(({ kind }) => kind === 'phase');
  const bits: [number, string][] = [[phases, ' 段阶段输出']];
  // The order of the table is the order of the pieces; states that no tool is in drop out below.
  for (const [state, words] of TOOL_COUNTS)
    bits.push([trace.tools.filter((tool) => tool.state === state).length, words]);
  return [
    ...(thoughts ? [thoughts > 1 ? `${thoughts} 段思考` : '已思考'] : []),
    ...bits.filter(([number]) => number > 0).map(([number, words]) => number + words),
  ];
}

const TOOL_COUNTS: readonly [ToolState, string][] = [
  ['ok', ' 个操作完成'],
  ['error', ' 个失败'],
  ['running', ' 个进行中'],
  ['stopped', ' 个已停止'],
  ['skipped', ' 个没有执行'],
];

export function processEntries(trace: TurnTrace, withReasoning: boolean): ProcessEntry[] {
  // Whether an entry is the last is judged among the visible ones.
  const visible = trace.timeline.filter(({ kind }) => withReasoning || kind !== 'reasoning');
  // Describing a blank thought gives null, which becomes an empty list and so adds no row.
  const entries = visible.flatMap((entry) => describe(entry, !trace.done && entry === visible.at(-1)) ?? []);
  // Without a single row, for instance when all entries are hidden thoughts, the tools are listed
  // directly. A tool without a key gets one from its time.
  return entries.length > 0 ? entries : trace.tools.map((tool) => describeTool(tool, tool.key || `tool-${tool.at}`));
}

function describe(entry: TimelineEntry, isLast: boolean): ProcessEntry | null {
  const base = { key: entry.id, duration: '', details: () => [] };
  if (entry.kind === 'tool') return describeTool(entry.ref, entry.id);
  if (entry.kind === 'phase') {
    const { title, index, state = 'ok' } = entry.ref;
    const text = entry.ref.text.trim();
    // The version holds the length and not the text, so a text that grows from 10 to 12 characters
    // redraws the row.
    return {
      ...base,
      version: `${state}#${text.length}`,
      kind: 'phase',
      state,
      title: title || `第 ${index} 阶段输出`,
      summary: firstLine(text) || '（空）',
      details: () => [{ label: '完整输出', text }],
    };
  }
  const { text, phase } = entry;
  if (!/\S/.test(text)) return null;
  // A thought has no state of its own: the last entry of an unfinished trace is taken to be still
  // growing.
  const state = isLast ? 'running' : 'ok';
  return {
    ...base,
    version: `${state}#${text.length}`,
    kind: 'think',
    state,
    title: phase === null ? '思考' : `思考（第 ${phase} 阶段）`,
    summary: firstLine(text) || '思考中',
    reasoning: text,
  };
}

/**
 * The version leaves out title, summary, arguments and result. A change to one of them is drawn
 * only if rev, state or ms changes too, because a row skips a version it has already drawn.
 */
function describeTool({ kind, title, summary, args, result, state, rev, ms }: TurnToolItem, key: string): ProcessEntry {
  return {
    key,
    version: [rev, state, ms].join('#'),
    kind,
    state,
    title,
    summary,
    duration: processDurationLabel(ms),
    // The arguments are parsed when the details are asked for, not when the rows are listed. Empty
    // arguments or an empty result get no block.
    details: () => {
      const given = processArgEntries(args);
      return [
        ...(given.length > 0 ? [{ label: '参数', args: given }] : []),
        ...(result ? [{ label: '结果', text: result }] : []),
      ];
    },
  };
}

function firstLine(text: string): string {
  // Looks for the first line that isn't blank within 200 characters, so a long text isn't split as
  // a whole. Finding none gives an empty text, for which the callers put in their own words.
  const line =
    text
      .slice(0, 200)
      .split('\n')
      .find((line) => line.trim())
      ?.trim() ?? '';
  return cutEnd(line, MAX_SUMMARY);
}

/** The members of a JSON object, or else the whole text without a name. */
export function processArgEntries(raw: string): ProcessArg[] {
  // Takes a missing value or a number as well, despite the declared type.
  const text = String(raw ?? '').trim();
  if (!text) return [];
  const value: unknown = parseJson(text);
  // A command line or a bare JSON value such as 5 has no members, so the trimmed text becomes one
  // argument with an empty name.
  if (typeof value !== 'object' || value === null) return [{ key: '', value: text }];
  // Text members go without quotes and null becomes empty; other members are shown as JSON. In a
  // list the keys are the indexes.
  return Object.entries(value).map(([key, member]) => ({
    key,
    value: typeof member === 'string' ? member : member === null ? '' : JSON.stringify(member),
  }));
}

export function processDurationLabel(ms: number): string {
  // Written as a negation so that NaN gives no label either, as do times under 100 ms.
  if (!(ms >= 100) || ms === Infinity) return '';
  if (ms < 1000) return `${Math.round(ms)}ms`;
  if (ms < 10_000) return `${(ms / 1000).toFixed(1)}s`;
  // Rounds before minutes are split off, so that the seconds can't come out as 60: 75,000 ms give
  // 75, then 1m15s.
  const seconds = Math.round(ms / 1000);
  return ms < 60_000 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${seconds % 60}s`;
}

export function processStateLabel(state: string): string {
  // The state ok and any state missing from the table read as finished.
  return { running: '运行中', error: '失败', stopped: '已停止', skipped: '没有执行' }[state] ?? '完成';
}
