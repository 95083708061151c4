/**
 * Finds tool calls that a model has written into its reply, in one of the forms that models are trained for. They come
 * as text where the server doesn't know that form, or where the model got no tools but has read of them.
 */
import { CODE, meantIn } from '../../../common/quoted.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { leadingJson } from '../../base/model-json.ts';
import type { ToolCall } from '../../state/records.ts';
import type { FunctionTool } from '../types.ts';
import { offeredTool, toToolCall } from './calls.ts';
import { WITHIN_SENTENCE } from './thoughts.ts';

/** What may precede an element's name, as in <minimax:tool_call> and <｜DSML｜invoke>. */
const PREFIX = String.raw`\s*(?:[|｜]\s*DSML\s*[|｜]\s*|[\w-]+:)?`;
const END_TOKEN = String.raw`<(?:[|｜](?:\/tool_call|tool[_▁]calls?[\w▁]*end|eom_id)[|｜]|tool_call\|)>`;

/** What follows the opening tag of a call, as far as it has arrived. Behind anything else, the tag is only named. */
const CALL_BEHIND = String.raw`(?=\s*(?:[{[<]|\x60{3}|[\w.:-]+(?:\(|\s*(?:[{<]|$))|$))`;

/** Each form with all that belongs to it. Without its end, it reaches to the end of the text. */
const FORMS = [
  // <tool_call>{…}</tool_call>, <function_calls>…</function_calls>, <function=save_file>…</function>
  String.raw`<(?<element>${PREFIX}(?:tool_?calls?(?=\s*>)|function_?calls?(?=\s*>)|(?:invoke|function)(?=\s*=|\s+name\s*=)))[^<>]*>(?:(?<==[^<>]*>)|${CALL_BEHIND}|(?=[^<]*<\/\k<element>\s*>))[^]*?(?:<\/\k<element>\s*>|$)`,
  // What is left of a call: of one that the server has read, or one whose text has ended it too early
  String.raw`(?:<\/${PREFIX}(?:tool_?calls?|function_?calls?|invoke|function|parameter|arg_value)\s*>\s*)+`,
  // <|tool_call_begin|>functions.save_file:0<|tool_call_argument_begin|>{…}<|tool_call_end|>
  String.raw`<[|｜](?:tool[_▁]calls?[\w▁]*|python_tag)[|｜]?>[^]*?(?:${END_TOKEN}(?:\s*${END_TOKEN})*|$)`,
  // <|channel|>commentary to=functions.save_file <|constrain|>json<|message|>{…}<|call|>
  String.raw`<\|(?:channel|start)\|>(?:\s*\w+)?\s+to=[^]*?(?:<\|call\|>|(?=<\|(?:start|end)\|>)|$)`,
  // [TOOL_CALLS][{…}], [TOOL_CALLS]save_file[ARGS]{…}
  String.raw`\[TOOL_CALLS\][^]*?(?=\[TOOL_CALLS\]|$)`,
  // {"name":"save_file","arguments":{…}}, [{"type":"function","function":{"name":"save_file","arguments":{…}}}]
  String.raw`(?<bare>(?<![^\n])[^\S\n]*(?:\[\s*)?\{\s*(?:"type"\s*:\s*"function"\s*,\s*)?(?:"function"\s*:\s*\{\s*)?"name"\s*:\s*"[\w.-]+"\s*,\s*"(?:arguments|parameters)"[^]*$)`,
];
const MARKUP = new RegExp([CODE, ...FORMS].join('|'), 'gi');

interface Section {
  /** The reply's text since the section before this one. */
  before: string;
  text: string;
  end: number;
  isBare: boolean;
}

/** The parts of a text that look like calls. */
function* sectionsIn(text: string): Generator<Section> {
  let from = 0;
  for (const { 0: section, index, groups } of meantIn(text, MARKUP)) {
    const end = index + section.length;
    yield { before: text.slice(from, index), text: section, end, isBare: Boolean(groups!.bare) };
    from = end;
  }
}

/** A reply that is still arriving, without its calls. Which of them are meant shows only at the end. */
export function withoutWrittenCalls(text: string): string {
  const sections = [...sectionsIn(text)];
  return sections.map(({ before }) => before).join('') + text.slice(sections.at(-1)?.end ?? 0);
}

/**
 * Separates a reply's words from the calls that the model has written between them, of the offered tools or of others.
 * `isCalling`: the reply has calls of its own, of which a server may have left a tag in the text.
 */
export function separateCalls(
  text: string,
  tools: readonly FunctionTool[],
  isCalling: boolean,
): { words: string; calls: ToolCall[] } {
  const calls: ToolCall[] = [];
  let words = '';
  let from = 0;
  for (const section of tools.length > 0 ? sectionsIn(text) : []) {
    const found = callsIn(section.text);
    const isOffered = found.some(({ name }) => offeredTool(name, tools));
    // The persona reads that a tool doesn't exist, unless she has only mentioned how such a call looks.
    const isMeant = isOffered || !(section.isBare || isMentioned(section, text.slice(section.end), isCalling));
    words += isMeant ? section.before : section.before + section.text;
    if (isMeant) calls.push(...found);
    from = section.end;
  }
  return { words: words + text.slice(from), calls: certain(calls) };
}

function isMentioned({ before, text }: Section, after: string, isCalling: boolean): boolean {
  // "<tool_call>…</tool_call>"
  if (text.startsWith('</') && before.includes(text.trim().replace('/', ''))) return true;
  const isTagAlone = /^<\/?\w+>\s*$/.test(text);
  return WITHIN_SENTENCE.test(before.slice(-9)) && (/^[ \t]*[^\s<]/.test(after) || (isTagAlone && !isCalling));
}

/** The calls of offered tools with which a text ends. */
export function callsAtEnd(text: string, tools: readonly FunctionTool[]): ToolCall[] {
  const ending = text.trimEnd();
  const sections = [...sectionsIn(ending)];
  if (sections.at(-1)?.end !== ending.length) return [];
  const first = sections.findLastIndex(({ before }) => before.trim() !== '');
  const calls = sections.slice(Math.max(0, first)).flatMap((section) => callsIn(section.text));
  return certain(calls).filter(({ name }) => offeredTool(name, tools));
}

/** Arguments that can't be run: what the model has written of them isn't whole. */
const BROKEN = '{';
const whole = (json: string) => (leadingJson(json) === json ? json : BROKEN);

/** What follows half a call may be part of it, such as a file about calls. It must not run, either. */
function certain(calls: readonly ToolCall[]): ToolCall[] {
  const broken = calls.findIndex(({ raw }) => raw === BROKEN);
  return calls.map((call, at) =>
    broken < 0 || at <= broken ? call : { ...call, args: {}, badArgs: true, raw: BROKEN },
  );
}

const written = (text: string, name: unknown, args: unknown): ToolCall => ({
  ...toToolCall('', name || 'unknown', args),
  written: text,
});

function callsIn(section: string): ToolCall[] {
  if (section.startsWith('</')) return [];
  const elements = [INVOCATION, NAMED_CALL].flatMap((form) => [...section.matchAll(form)]);
  // An element within JSON is part of a text.
  if (elements.length > 0 && elements[0]!.index < section.search(/\{|$/))
    return elements.map(({ 0: text, groups }) =>
      written(text, groups!.name, argumentsIn(groups!.body!.trim(), groups!.end !== '')),
    );
  const objects = [...objectsIn(section)];
  if (objects.length === 0) return [written(section, nameBefore(section), BROKEN)];
  return objects.map(({ before, json }) => {
    const name = nameBefore(before);
    return name ? written(before + json, name, whole(json)) : callInJson(json);
  });
}

/** What an element is about, as in <invoke name="save_file"> and <function=save_file>. */
const nameAs = (group: string) => String.raw`(?:\s+name)?\s*=\s*["']?(?<${group}>[^\s"'<>]+)(?![^\s"'<>])[^<>]*`;

const FUNCTION = `${PREFIX}(?:invoke|function)`;
/** <invoke name="save_file">…</invoke>, <function=save_file>…</function> */
const INVOCATION = new RegExp(
  String.raw`<${FUNCTION}${nameAs('name')}>(?<body>[^]*?)(?<end><\/${FUNCTION}\s*>|(?=<${FUNCTION}\b)|$)`,
  'gi',
);
/** <tool_call>save_file<arg_key>path</arg_key><arg_value>…</arg_value></tool_call> */
const NAMED_CALL = /<tool_call>\s*(?<name>[\w.-]+)\s*(?<body>(?:<arg_key>[^]*?)?)(?<end><\/tool_call>|$)/gi;
/** <parameter name="path">…</parameter>, <arg_key>path</arg_key><arg_value>…</arg_value> */
const PARAMETER = new RegExp(
  String.raw`<${PREFIX}(?:parameter${nameAs('parameter')}|arg_key>(?<key>[^<]*)<\/arg_key>\s*<arg_value)>(?<value>[^]*?)(?<end><\/${PREFIX}(?:parameter|arg_value)\s*>|$)`,
  'gi',
);

/** The arguments in an element: JSON, or an element for each. */
function argumentsIn(body: string, isClosed: boolean): unknown {
  if (body.startsWith('{')) return whole(body);
  const parameters = [...body.matchAll(PARAMETER)].map(({ groups }) => groups!);
  const isWhole = isClosed && parameters.at(-1)?.end !== '' && body.replace(PARAMETER, '').trim() === '';
  if (!isWhole) return BROKEN;
  return Object.fromEntries(
    parameters.map(({ parameter, key, value }) => [parameter ?? key!.trim(), value!.replace(/^\n|\n$/g, '')]),
  );
}

/** The JSON objects in a text, each with what stands before it. The last one may lack its end. */
function* objectsIn(section: string): Generator<{ before: string; json: string }> {
  // Gemma marks its strings so.
  const text = section
    .split('<|"|>')
    .map((part, at) => (at % 2 ? JSON.stringify(part) : part))
    .join('');
  for (let from = 0, start = text.indexOf('{'); start >= 0; start = text.indexOf('{', from)) {
    const rest = text.slice(start);
    const json = leadingJson(rest) || rest;
    yield { before: text.slice(from, start), json };
    from = start + json.length;
  }
}

/** The name of a call whose arguments stand alone behind it. */
function nameBefore(text: string): string {
  const words = text.replace(/<[^<>]*>|\[[A-Z_]+\]|```\w*/g, ' ').match(/[a-z_][\w.-]*/gi) ?? [];
  return words.find((word) => !/^(?:assistant|commentary|to|function|call|json)$/.test(word)) ?? '';
}

/** A call that is one JSON object. With a slip in it, name and arguments are still to be found. */
function callInJson(json: string): ToolCall {
  const value = parseJson(json);
  const call = isRecord(value?.function) ? value.function : value;
  if (isRecord(call)) return written(json, call.name ?? call.function, call.arguments ?? call.parameters ?? {});
  const [, name] = /["'](?:name|function)["']\s*:\s*["']([\w.:-]+)/.exec(json) ?? [];
  const [, args = ''] = /["'](?:arguments|parameters)["']\s*:\s*(\{.*)/s.exec(json) ?? [];
  return written(json, name, (leadingJson(json) && leadingJson(args)) || BROKEN);
}
