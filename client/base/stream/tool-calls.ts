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
 * Some gateways send no index. Their fragments belong to the newest call, unless one
 * brings both a name and another id: then it begins the next call.
 */
function callIndex(calls: PartialToolCalls, part: ToolCallPart): number {
  if (Number.isInteger(part.index)) return part.index!;
  const newest = [...calls.values()].at(-1);
  if (!newest) return 0;
  const beginsAnother = part.function?.name && part.id && newest.id && part.id !== newest.id;
  return beginsAnother ? Math.max(...calls.keys()) + 1 : newest.index;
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
