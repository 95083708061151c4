import type { PartialToolCalls, ToolCallPart } from './chunks.ts';
import { parseJson } from '../json.ts';

/** A collected call in the chat shape. */
export interface StreamedToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}

/** Adds a fragment to the call that it belongs to. */
export function accumulateToolCall(calls: PartialToolCalls, part: ToolCallPart | null | undefined): void {
  if (!part) return;
  const index = callIndex(calls, part);
  const call = calls.get(index) ?? { index, id: '', name: '', args: '' };
  calls.set(index, call);
  if (part.id) call.id = part.id;
  call.name += part.function?.name || '';
  call.args += part.function?.arguments || '';
}

/**
 * Some gateways send no index: then a fragment belongs to the newest call. Others give all calls the same.
 * Either way, a name that comes with another id begins the next call; only where the index is told and
 * no arguments have come yet, it may be the rest of the name.
 */
function callIndex(calls: PartialToolCalls, part: ToolCallPart): number {
  const isTold = Number.isInteger(part.index);
  const index = isTold ? part.index! : ([...calls.keys()].at(-1) ?? 0);
  const call = calls.get(index);
  const isAnother = part.function?.name && part.id && call?.id && part.id !== call.id;
  return isAnother && (call.args || !isTold) ? Math.max(...calls.keys()) + 1 : index;
}

/** The finished calls; what never got a name is none. */
export function collectToolCalls(calls: PartialToolCalls): StreamedToolCall[] {
  return [...calls.values()]
    .filter((call) => call.name)
    .map(({ id, name, args }) => ({ id, type: 'function', function: { name, arguments: args || '{}' } }));
}

/** The arguments as a value, for the format that sends them so. Broken off, they stay text: a call must not run without them. */
export function parseToolArgs(text: string): unknown {
  return parseJson(text) ?? text;
}
