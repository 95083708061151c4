/**
 * What some services demand of a request's messages, beyond the format. Most need none of it, so a demand is met from
 * the moment when the service has refused a request for it.
 */
import type { ContentPart, RequestMessage, RequestToolCall } from '../types.ts';
import { answeredCall, asObservation, hasContent, openAiToolCalls } from './messages.ts';
import { extractTextContent } from './reply.ts';

type Messages = readonly RequestMessage[];

export interface Demand {
  /** How services say it, in lower case. Gaps are short, since a long error text would take seconds to search. */
  complaint: RegExp;
  meet(messages: Messages, service: string): RequestMessage[];
}

const ALTERNATION =
  /(roles must|requests|should) alternate|successive user or assistant|(first|last) message\b.{0,30}\brole|(start|ends?) with a user|角色需交替出现/;

const TOO_MANY_PICTURES =
  /(at most|up to|maximum( of)?|only supports?) (\d+|a single|one) (image|picture)|too many (image|picture)|图片(数量|张数).{0,12}(超|最多)|(最多|只)(支持|能).{0,8}张图/;

/**
 * All demands, in the order in which they are met, whichever a service names first: thoughts are looked at before any is
 * taken away, and the last one needs the roles that the messages end up with.
 */
const DEMANDS: readonly Demand[] = [
  { complaint: /must be passed back|reasoning_content is missing/, meet: withoutThoughtlessCalls },
  // These want the thoughts signed, and no signature is kept.
  {
    complaint: /missing a \W?thought_signature|expected \W?thinking\W? or/,
    meet: (messages) => withoutThoughtlessCalls(messages, null),
  },
  // Each service gives calls ids in its own form, and some take no other. The model may have changed since.
  {
    complaint:
      /tool call id(s should| was)|tool_use\W? ids must be unique|tool_use\.id\b|(call_id|tool_calls\S{0,20}id)\W.{0,20}too long/,
    meet: withPlainIds,
  },
  { complaint: /unexpected role \W?\w+\W? after role \W?tool/, meet: withWordsAfterResults },
  {
    complaint:
      /(unsupported|unknown|unrecognized|extra inputs).{0,40}reasoning_content|reasoning_content.{0,40}(unsupported|extra inputs)/,
    meet: (messages) => messages.map((message) => ({ ...message, thoughts: undefined })),
  },
  // Those of a long picture. Groq takes five, and many models on the user's own machines one.
  { complaint: TOO_MANY_PICTURES, meet: (messages) => withFewerPictures(messages, 5) },
  { complaint: TOO_MANY_PICTURES, meet: (messages) => withFewerPictures(messages, 1) },
  // Prompt templates of local models, and Google's Gemma.
  {
    complaint: /system role not supported|developer instruction is not enabled|only user and assistant roles/,
    meet: (messages) => messages.map((message) => (message.role === 'system' ? { ...message, role: 'user' } : message)),
  },
  { complaint: ALTERNATION, meet: inAlternation },
  // Some still say so when the roles alternate: they count the instructions among them.
  { complaint: ALTERNATION, meet: withoutInstructions },
];

/** The demand that a refusal names, unless it is met already. `complaint` is in lower case. */
export const demandIn = (complaint: string, met: readonly Demand[]): Demand | undefined =>
  DEMANDS.find((demand) => !met.includes(demand) && demand.complaint.test(complaint));

/** The messages as the service demands them. */
export const meetDemands = (messages: Messages, demands: readonly Demand[], service: string): RequestMessage[] =>
  DEMANDS.filter((demand) => demands.includes(demand)).reduce(
    (fitted, { meet }) => meet(fitted, service),
    [...messages],
  );

/** Gives all calls ids of nine letters and digits, each one its own. A call and its result keep having the same one. */
function withPlainIds(messages: Messages): RequestMessage[] {
  /** The calls without a result so far. Services count anew in each turn, so an old id may occur again. */
  const open: { old: string; id: string }[] = [];
  let calls = 0;
  const callWithPlainId = (call: RequestToolCall) => {
    const id = `call${String(++calls).padStart(5, '0')}`;
    open.push({ old: call.id, id });
    return { ...call, id };
  };
  return messages.map((message) => {
    if (message.tool_calls) return { ...message, tool_calls: message.tool_calls.map(callWithPlainId) };
    const answered = message.role === 'tool' ? open.findIndex(({ old }) => old === answeredCall(message)) : -1;
    return answered < 0 ? message : { ...message, tool_call_id: open.splice(answered, 1)[0]!.id };
  });
}

const MORE_PARTS: ContentPart = {
  type: 'text',
  text: '（这张长图后面还有几段放不下，你看不到。要紧的话，请用户分开发。）',
};

/** Leaves out the parts for which a message has no room, and says so: the model would take the rest for the whole. */
const withFewerPictures = (messages: Messages, most: number): RequestMessage[] =>
  messages.map((message) => {
    if (typeof message.content === 'string') return message;
    const surplus = message.content.filter(({ type }) => type === 'image_url').slice(most);
    if (surplus.length === 0) return message;
    const kept = message.content.filter((part) => !surplus.includes(part) && part !== MORE_PARTS);
    return { ...message, content: [...kept, MORE_PARTS] };
  });

/** Goes between a result and the user's next message where a service expects the model's words there. */
const SEEN: RequestMessage = { role: 'assistant', content: '嗯，看到了。' };

function withWordsAfterResults(messages: Messages): RequestMessage[] {
  const followsResult = ({ role }: RequestMessage, at: number) => role === 'user' && messages[at - 1]?.role === 'tool';
  return messages.flatMap((message, at) => (followsResult(message, at) ? [SEEN, message] : [message]));
}

/**
 * Retells calls as plain text where the service would miss its thoughts: another one has made them, or they come from
 * before thoughts were kept. Without a service, no thoughts will do, and all calls are retold.
 */
function withoutThoughtlessCalls(messages: Messages, service: string | null): RequestMessage[] {
  return turnsIn(messages).flatMap((turn) => {
    const replies = turn.filter(({ role }) => role === 'assistant');
    const isWhole = replies.every(({ thoughts }) => thoughts?.service === service);
    return isWhole || !replies.some(({ tool_calls }) => tool_calls) ? turn : retold(turn);
  });
}

const OPENING: RequestMessage = { role: 'user', content: '（对话从你开始。）' };

/**
 * Has the user and the persona speak by turns, the user first. Calls are retold, since their results would be in the way,
 * and instructions amid the conversation go into the user's words.
 */
function inAlternation(messages: Messages): RequestMessage[] {
  const spoken: RequestMessage[] = [];
  for (const told of turnsIn(messages).flatMap(retold)) {
    const last = spoken.at(-1);
    const message: RequestMessage = last && told.role === 'system' ? { ...told, role: 'user' } : told;
    if (message.role === 'assistant' && (!last || last.role === 'system')) spoken.push(OPENING);
    if (last?.role === message.role) spoken[spoken.length - 1] = { ...last, content: joined(last, message) };
    else spoken.push(message);
  }
  return spoken;
}

/** Puts the instructions in front of the user's first words. */
function withoutInstructions(messages: Messages): RequestMessage[] {
  const [instructions, first, ...rest] = messages;
  if (instructions?.role !== 'system' || !first) return [...messages];
  return [{ ...first, content: joined(instructions, first) }, ...rest];
}

function joined(...messages: RequestMessage[]): RequestMessage['content'] {
  const contents = messages.map(({ content }) => content);
  if (contents.every((content) => typeof content === 'string')) return contents.join('\n\n');
  return contents.flatMap((content): ContentPart[] =>
    typeof content === 'string' ? [{ type: 'text', text: content }] : content,
  );
}

/** The messages from one of the user's to the next. */
function turnsIn(messages: Messages): RequestMessage[][] {
  const turns: RequestMessage[][] = [];
  for (const message of messages) {
    if (message.role === 'user' || turns.length === 0) turns.push([message]);
    else turns.at(-1)!.push(message);
  }
  return turns;
}

/** Tells all calls and their results as plain text, for a model that can't call tools. */
export const retellCalls = (messages: Messages): RequestMessage[] => withoutThoughtlessCalls(messages, null);

function retold(turn: Messages): RequestMessage[] {
  /** The latest call with each id: some services count anew in each reply. */
  const calls = new Map<string, string>();
  return turn.flatMap(({ tool_calls, ...message }) => {
    for (const { id, name, raw } of openAiToolCalls({ tool_calls })) calls.set(id, `${name} ${raw}`);
    if (message.role === 'tool')
      return asObservation(`${calls.get(answeredCall(message)) ?? ''}\n${extractTextContent(message.content)}`);
    return !tool_calls || hasContent(message) ? message : [];
  });
}
