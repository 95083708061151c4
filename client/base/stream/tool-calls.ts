import { parseJson } from '../json.ts';

/** A fragment of a tool call; name and arguments may come in several. */
export interface ToolCallPart {
  index?: number;
  id?: string;
  type?: 'function';
  function?: { name?: string; arguments?: unknown };
}

/** The arguments of a call as JSON text. Some gateways send them as a value. */
export function argumentsText(given: unknown): string {
  const args = given ?? '';
  return typeof args === 'string' ? args : JSON.stringify(args);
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
  const { name } = part.function ?? {};
  if (part.id) call.id = part.id;
  // The name comes in pieces, or whole with each piece of the arguments.
  if (name) call.name = name.startsWith(call.name) ? name : call.name + name;
  call.args += argumentsText(part.function?.arguments);
}

/**
 * Some gateways send no index: their fragments belong to the newest call. Others send the same index for all calls.
 */
function callIndex(calls: PartialToolCalls, part: ToolCallPart): number {
  const hasIndex = Number.isInteger(part.index);
  const index = hasIndex ? (calls.latest?.get(part.index!) ?? part.index!) : (calls.newest ?? 0);
  const call = calls.get(index);
  if (!call || !beginsAnother(call, part, hasIndex)) return index;

  const next = (calls.highest ?? 0) + 1;
  if (hasIndex) (calls.latest ??= new Map()).set(part.index!, next);
  return next;
}

/**
 * Whether a fragment begins the next call, though it comes under the number of this one. Only one with a name does, and
 * before any arguments, the name may still be the rest of this call's.
 */
function beginsAnother(call: PartialToolCall, part: ToolCallPart, hasIndex: boolean): boolean {
  const name = part.function?.name;
  const args = argumentsText(part.function?.arguments);
  const hasNewId = Boolean(part.id && call.id && part.id !== call.id);
  if (!name) return false;
  if (!call.args) return hasNewId && !hasIndex;
  if (name !== call.name) return true;
  // Some gateways repeat the name with each piece of the arguments, perhaps with a new id.
  const [isWhole, isStart] = [call.args.endsWith('}'), args.startsWith('{')];
  return hasNewId ? isWhole || isStart : isWhole && isStart && call.args !== '{}';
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
