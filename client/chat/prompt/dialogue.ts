import { AGENT_RESULT_HEADING, isObservation, isResult } from '../../../common/agent-results.ts';
import { isReminder, timeOfMessage } from '../../../common/message-time.ts';
import { cutText } from '../../base/text.ts';
import { asObservation } from '../../providers/chat/messages.ts';
import { extractTextContent } from '../../providers/chat/reply.ts';
import { stripThinkTags } from '../../providers/chat/thoughts.ts';
import type { RequestMessage, RequestToolCall } from '../../providers/types.ts';
import { messagesHere } from '../../state/conversation-records.ts';
import type { ChatMessage, ToolCall } from '../../state/records.ts';
import { continueDialogue, HISTORY_LENGTH, isSpoken } from '../needed-history.ts';
import type { Refusal } from '../withheld.ts';
import { type DatedMessage, withDays, withTime } from './day-marks.ts';
import type { PromptInputs } from './inputs.ts';
import { buildRoleplayUserContent, contentWithPicture, type EarlierPictures } from './pictures.ts';

/** How many reminders stand beside them. */
const REMINDERS = 3;
/** How many characters the results of operations may have together, the newest first. Some results are whole files. */
const RESULTS_LENGTH = 60_000;
/** The length of a shortened result. Its beginning says what was done. */
const RESULT_START = 300;
const SHORTENED = '…（较早的结果，后面的部分这里省略了；还用得着就再取一次。）';

// For results that the model's service has refused. The model would take the step again and again to see them.
const TOO_LONG = '…（后面的部分太长，放不下。不要原样再取一次；还用得着的话，只取其中一小段。）';
const WITHHELD = `${AGENT_RESULT_HEADING}
（这一步已经有结果了，但服务商不接受它的内容，所以你看不到。不要为了看到它再做一次；用户需要知道的话，就照实说这部分看不了。）`;

/** The text of a message without words, such as a picture alone: some providers refuse empty messages. */
export const NO_WORDS = ' ';

type DialogueInputs = EarlierInputs & Pick<PromptInputs, 'images' | 'now' | 'leftOut'>;

/** What tells which of the earlier messages belong to a dialogue. */
type EarlierInputs = Pick<PromptInputs, 'text' | 'conversation' | 'answered' | 'isBrief' | 'earlierPictures'>;

/** The last messages, and then the text to answer, with the time. */
export function dialogueMessages(inputs: DialogueInputs): RequestMessage[] {
  const { text, images, answered, now } = inputs;
  const time = (answered && timeOfMessage(answered)) || now.getTime();
  const message = withTime({ role: 'user', content: buildRoleplayUserContent(text, images) }, now);
  return withDays([...getRecentHistoryMessages(inputs), { message, time }], { unlessAllOf: now });
}

/** The earlier messages as they are sent, without those that the service has refused. */
export function getRecentHistoryMessages(inputs: EarlierInputs & Pick<DialogueInputs, 'leftOut'>): DatedMessage[] {
  const { earlierPictures, leftOut } = inputs;
  const sent = recentMessages(inputs).flatMap((message) => {
    const refusal = leftOut?.get(message);
    return refusal ? whatIsLeftOf(message, refusal) : message;
  });
  const recent = shortenResults(sent);
  const paired = pairedCalls(recent);
  return recent.map((message) => ({
    message: historyMessage(message, paired, earlierPictures),
    // Nobody has said a result, so it begins no day.
    time: isObservation(message) ? 0 : timeOfMessage(message),
  }));
}

/**
 * The messages of a dialogue, without the answered one, which the caller sends as the user's turn. That need not be the
 * last: the user may have written more since. Unless the caller names it, it is the last one if it has these words. Those
 * with a picture that is still shown are always among them.
 */
export function recentMessages({
  text,
  conversation,
  answered,
  isBrief,
  earlierPictures,
}: EarlierInputs): ChatMessage[] {
  if (!conversation) return [];
  const messages = messagesHere(conversation);
  const last = messages.at(-1);
  const left = answered ?? (last?.role === 'user' && last.text === text ? last : null);
  const said = messages.filter((message) => message !== left && !heldOnlyTags(message));
  const spoken = said.filter(isSpoken);
  const heard = isBrief ? spoken.slice(-HISTORY_LENGTH) : continueDialogue(conversation, spoken);
  return newestMessages(said, heard, ({ id }) => earlierPictures.has(id));
}

/** What a service still gets of a message that it has refused: nothing of its words, but which step has a result. */
function whatIsLeftOf(message: ChatMessage, refusal: Refusal): ChatMessage[] {
  if (isObservation(message)) {
    if (refusal !== 'length') return [{ ...message, text: WITHHELD }];
    const text = cutText(message.text, RESULT_START);
    return [text === message.text ? message : { ...message, text: text + TOO_LONG }];
  }
  const toolCalls = (message.toolCalls ?? []).map((call) => ({ ...call, raw: '' }));
  return toolCalls.length > 0 ? [{ ...message, text: '', thoughts: undefined, toolCalls }] : [];
}

/**
 * What was `spoken`, and the last steps of a long task. The steps don't push out what was said before them: if the user
 * asks the persona to go on, she must still know with what. Nor do the many results of one reply push out each other. A
 * result that has come late is new, however old its call is. Reminders come by themselves, perhaps many since the user
 * was last here, so they don't count either.
 */
function newestMessages(
  messages: readonly ChatMessage[],
  spoken: readonly ChatMessage[],
  isNeeded: (message: ChatMessage) => boolean,
): ChatMessage[] {
  const last = new Set(messages.filter((message) => !isReminder(message)).slice(-HISTORY_LENGTH));
  const start = spoken.length < HISTORY_LENGTH ? 0 : messages.indexOf(spoken[0]!);
  const reminders = messages.slice(start).filter(isReminder).slice(-REMINDERS);
  const heard = new Set([...spoken, ...reminders]);
  return resultsBehindCalls(messages).flatMap((group) =>
    group.some((message) => last.has(message))
      ? group
      : group.filter((message) => heard.has(message) || isNeeded(message)),
  );
}

/** Whether a reply had nothing but tags, which were carried out. */
const heldOnlyTags = ({ hidden, text, toolCalls = [] }: ChatMessage) =>
  Boolean(hidden) && !text && toolCalls.length === 0;

/**
 * Groups each message with the results of its calls. The user may have written while a tool was running, but its result
 * still belongs directly behind its call.
 */
function resultsBehindCalls(messages: readonly ChatMessage[]): ChatMessage[][] {
  const groups: ChatMessage[][] = [];
  const open = new Map<string, ChatMessage[]>();
  for (const message of messages) {
    const group = message.role === 'tool' && open.get(message.toolCallId ?? '');
    if (group) group.push(message);
    else groups.push([message]);
    for (const { id } of message.toolCalls ?? []) open.set(id, groups.at(-1)!);
  }
  return groups;
}

function shortenResults(messages: readonly ChatMessage[]): ChatMessage[] {
  let left = RESULTS_LENGTH;
  const shorten = (message: ChatMessage) => {
    if (!isResult(message)) return message;
    const text = cutText(message.text, Math.max(left, RESULT_START));
    left -= text.length;
    return text === message.text ? message : { ...message, text: text + SHORTENED };
  };
  return messages.toReversed().map(shorten).toReversed();
}

/**
 * Finds the calls that are directly followed by their results, and these results. Providers refuse requests with a call
 * without its result, or a result without its call.
 */
function pairedCalls(messages: readonly ChatMessage[]): Set<ToolCall | ChatMessage> {
  const paired = new Set<ToolCall | ChatMessage>();
  let open: readonly ToolCall[] = [];
  for (const message of messages) {
    const call = message.role === 'tool' && open.find(({ id }) => id === message.toolCallId);
    if (call) paired.add(call).add(message);
    open = call ? open.filter((other) => other !== call) : (message.toolCalls ?? []);
  }
  return paired;
}

function historyMessage(
  message: ChatMessage,
  paired: Set<ToolCall | ChatMessage>,
  pictures: EarlierPictures,
): RequestMessage {
  const { role, text, toolCalls = [], toolCallId, thoughts } = message;
  if (role === 'user') return { role, content: contentWithPicture(message, pictures) || NO_WORDS };
  if (paired.has(message)) return { role: 'tool', tool_call_id: toolCallId, content: text };
  if (isObservation(message)) return asObservation(extractTextContent(text));

  const content = stripThinkTags(extractTextContent(text)) || NO_WORDS;
  const calls = toolCalls.filter((call) => paired.has(call));
  return {
    role: 'assistant',
    content,
    ...(calls.length > 0 && { tool_calls: calls.map(requestToolCall) }),
    ...(thoughts && { thoughts }),
  };
}

/** A past call as it is sent again. Some providers parse its arguments and refuse the request when they are invalid. */
function requestToolCall({ id, name, raw, badArgs }: ToolCall): RequestToolCall {
  return { id, type: 'function', function: { name, arguments: (!badArgs && raw) || '{}' } };
}
