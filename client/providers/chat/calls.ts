/** Makes out what a model means by its tool calls, in whatever form they come. */
import { newId } from '../../base/ids.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { argumentsText } from '../../base/stream/tool-calls.ts';
import { uniqueBy } from '../../base/unique.ts';
import type { ToolCall } from '../../state/records.ts';
import type { FunctionTool } from '../types.ts';
import { fittedArguments, mendedArguments } from './arguments.ts';

/** A call as the agent takes it. Providers send the arguments as JSON text or as a value. */
export function toToolCall(id: unknown, name: unknown, rawArgs: unknown): ToolCall {
  const raw = argumentsText(rawArgs);
  const args = parseJson(raw || '{}');
  const badArgs = !isRecord(args);
  return { id: String(id ?? ''), name: String(name ?? ''), args: badArgs ? {} : args, badArgs, raw };
}

/**
 * The calls of one reply, each once, with an id, and with arguments as its tool wants them. `written` are those that
 * stand in the reply's text.
 */
export function understoodCalls(
  sent: readonly ToolCall[],
  written: readonly ToolCall[],
  tools: readonly FunctionTool[],
  isCutOff: boolean,
): ToolCall[] {
  const last = written.at(-1) ?? sent.at(-1);
  const understand = (call: ToolCall) => understood(call, tools, isCutOff && call === last);
  // Some gateways send a call twice, which must run once.
  const own = uniqueBy(sent, (call) => (call.id ? JSON.stringify([call.id, call.name, call.raw]) : call));
  const calls = own.map(understand);
  // Others also leave it in the text, or parts of it.
  const known = new Set(calls.map(contentOf));
  for (const call of uniqueBy(written.map(understand), contentOf))
    if (own.length === 0 || !(call.badArgs || known.has(contentOf(call)))) calls.push(call);
  // Services refuse a conversation with a call that has no id.
  return calls.map((call) => (call.id ? call : { ...call, id: newId('call', 8) }));
}

const contentOf = ({ name, args, badArgs }: ToolCall) => JSON.stringify([name, args, badArgs]);

/** The call with its tool's own name and types. `isLastWord`: the reply was cut off behind it, or within. */
function understood(call: ToolCall, tools: readonly FunctionTool[], isLastWord: boolean): ToolCall {
  const { name, parameters } = offeredTool(call.name, tools) ?? { name: call.name };
  const mended = call.badArgs && !isLastWord ? mendedArguments(call.raw, parameters) : null;
  const args = mended ?? call.args;
  return {
    ...call,
    name,
    args: fittedArguments(args, parameters),
    // A call that was cut off may lack its arguments, and must not run without them.
    badArgs: (call.badArgs && !mended) || (isLastWord && Object.keys(args).length === 0),
    raw: mended ? JSON.stringify(mended) : call.raw,
  };
}

/** The tool that a name means. Models add where it comes from, as in "functions.save_file:0", or marks of their own. */
export function offeredTool(name: string, tools: readonly FunctionTool[]): FunctionTool['function'] | undefined {
  const [path = ''] = name.trim().split(/[^\w.-]/);
  const names = [name, path, path.split('.').at(-1)];
  return tools.find((tool) => names.includes(tool.function.name))?.function;
}
