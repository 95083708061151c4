import { parseJson } from '../json.ts';

/** A fragment of a tool call; name and arguments may come in several. */
export interface ToolCallPart {
  index?: number;
  id?: string;
  type?: 'function';
  function?: { name?: string; arguments?: string };
}

/** A collected call in the chat shape. */
export interface StreamedToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}

/** A call whose fragments are still arriving. */
interface PartialToolCall {
  index: number;
  id: string;
  name: string;
  args: string;
}

/** The calls by index, in the order in which each index first appeared. */
export interface PartialToolCalls extends Map<number, PartialToolCall> {
  /** The index of the call that began last. It is kept, like `highest`, so that no fragment searches all calls. */
  newest?: number;
  highest?: number;
  /** The latest call of each index that a gateway has sent for several calls. */
  latest?: Map<number, number>;
}

/** Adds a fragment to the call that it belongs to. */
export function accumulateToolCall(calls: PartialToolCalls, part: ToolCallPart | null | undefined): void {
  if (!part) return;
  const index = callIndex(calls, part);
  let call = calls.get(index);
  if (!call) {
    call = { index, id: '', name: '', args: '' };
    calls.set(index, call);
    calls.newest = index;
    calls.highest = Math.max(index, calls.highest ?? 0);
  }
  if (part.id) call.id = part.id;
  call.name += part.function?.name || '';
  call.args += part.function?.arguments || '';
}

/**
 * Some gateways send no index: their fragments belong to the newest call. Others send the same index for all
 * calls. In both cases a name with a new id begins the next call, except that with an index and before any
 * arguments it may be the rest of the name.
 */
function callIndex(calls: PartialToolCalls, part: ToolCallPart): number {
  const hasIndex = Number.isInteger(part.index);
  const index = hasIndex ? (calls.latest?.get(part.index!) ?? part.index!) : (calls.newest ?? 0);
  const call = calls.get(index);
  const isAnother = part.function?.name && part.id && call?.id && part.id !== call.id;
  if (!isAnother || (hasIndex && !call.args)) return index;

  const next = (calls.highest ?? 0) + 1;
  if (hasIndex) (calls.latest ??= new Map()).set(part.index!, next);
  return next;
}

/** The finished calls. Entries that never got a name are dropped. */
export function collectToolCalls(calls: PartialToolCalls): StreamedToolCall[] {
  return [...calls.values()]
    .filter((call) => call.name)
    .map(({ id, name, args }) => ({ id, type: 'function', function: { name, arguments: args || '{}' } }));
}

/** The arguments as a value, for formats that send them so. Incomplete JSON stays text, so that the call is refused and not run without arguments. */
export function parseToolArgs(text: string): unknown {
  return parseJson(text) ?? text;
}
