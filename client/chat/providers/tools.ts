import { isRecord, parseJson } from '../../base/json.ts';
import type { ToolCall } from '../../state/records.ts';
import type { FunctionTool, RequestMessage } from '../types.ts';
import { entriesOf } from './reply-parts.ts';

/** The offered tools with every member that strict providers ask for; none at all instead of an empty list. */
export function describeTools(tools: FunctionTool[] = []) {
  if (tools.length === 0) return undefined;
  return tools.map(({ function: { name, description = '', parameters = { type: 'object', properties: {} } } }) => {
    return { name, description, parameters };
  });
}

/** The calls in a chat completions message, received or sent. */
export function openAiToolCalls(message: any): ToolCall[] {
  return entriesOf(message?.tool_calls)
    .filter((call) => call.function?.name)
    .map((call) => toToolCall(call.id, call.function.name, call.function.arguments));
}

/** The id of the call that a tool's message answers. */
export function answeredCall({ tool_call_id, toolCallId }: RequestMessage): string {
  return tool_call_id || toolCallId || '';
}

/** The last call of a reply that broke off may lack its arguments, and must not run without them. */
export function distrustLastCall(calls: readonly ToolCall[]) {
  const last = calls.at(-1);
  if (last && Object.keys(last.args).length === 0) last.badArgs = true;
}

/** A call as the agent takes it, whatever the model sent: its arguments come as JSON text or as a value. */
export function toToolCall(id: unknown, name: unknown, rawArgs: unknown): ToolCall {
  const given = rawArgs ?? '';
  const raw = typeof given === 'string' ? given : JSON.stringify(given);
  const args = parseJson(raw || '{}');
  const badArgs = !isRecord(args);
  return { id: String(id ?? ''), name: String(name ?? ''), args: badArgs ? {} : args, badArgs, raw };
}
