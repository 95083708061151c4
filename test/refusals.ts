/** What chat services look at before they refuse a request, and how each of them says no. */
import type { IncomingHttpHeaders } from 'node:http';
import { anthropicError, openAIError } from './chat-dialects.ts';

export interface Refused {
  status: number;
  /** A text is sent as it is, anything else as JSON. */
  body: object | string;
}

/** Looks at the JSON and the headers of a chat request; null lets it pass. */
export type Refusal = (body: any, headers: IncomingHttpHeaders) => Refused | null;

type Found = Refused | null | undefined | false;

// How services say no

export const openAI = (message: string, param: string | null = null, code: string | null = null): Refused => ({
  status: 400,
  body: openAIError(message, param, code),
});
export const anthropic = (message: string): Refused => ({ status: 400, body: anthropicError(message) });
export const deepSeek = (message: string): Refused => openAI(message, null, 'invalid_request_error');
/** Kimi and Groq. */
export const briefly = (message: string): Refused => ({
  status: 400,
  body: { error: { message, type: 'invalid_request_error' } },
});
export const mistral = (message: string, code: string, type = 'invalid_request_message_order'): Refused => ({
  status: 400,
  body: { object: 'error', message, type, param: null, code },
});
export const mistralExtra = (input: unknown, ...path: (string | number)[]): Refused => ({
  status: 422,
  body: { detail: [{ type: 'extra_forbidden', loc: ['body', ...path], msg: 'Extra inputs are not permitted', input }] },
});
export const gemini = (message: string): Refused => ({
  status: 400,
  body: [{ error: { code: 400, message, status: 'INVALID_ARGUMENT' } }],
});
export const vllm = (message: string): Refused => ({
  status: 400,
  body: { error: { message, type: 'BadRequestError', param: null, code: 400 } },
});
export const llamaCpp = (message: string): Refused => ({
  status: 500,
  body: { error: { code: 500, message, type: 'server_error' } },
});

// What they look at

/** What `check` first finds in a list. */
export function first<Entry>(
  list: readonly Entry[] = [],
  check: (entry: Entry, index: number) => Found,
): Refused | null {
  for (const [index, entry] of list.entries()) {
    const found = check(entry, index);
    if (found) return found;
  }
  return null;
}

/** A field of the request, whatever it holds or where its value `isWrong`. */
export const field =
  <Value = any>(
    name: string,
    refuse: (value: Value) => Refused,
    isWrong: (value: Value) => boolean = () => true,
  ): Refusal =>
  (body) =>
    body[name] !== undefined && isWrong(body[name]) ? refuse(body[name]) : null;

const unknownIn = (record: object, known: string, refuse: (name: string, value: unknown) => Refused) =>
  first(Object.entries(record), ([name, value]) => !known.split(' ').includes(name) && refuse(name, value));

/** A field of the request that isn't among the known ones, a text with blanks between them. */
export const unknownField =
  (known: string, refuse: (name: string, value: unknown) => Refused): Refusal =>
  (body) =>
    unknownIn(body, known, refuse);

export const eachMessage =
  (check: (message: any, index: number, all: any[]) => Found): Refusal =>
  ({ messages }) =>
    first(messages, (message, index) => check(message, index, messages));

export const unknownMessageField = (
  known: string,
  refuse: (name: string, value: unknown, index: number, role: string) => Refused,
) =>
  eachMessage((message, index) => unknownIn(message, known, (name, value) => refuse(name, value, index, message.role)));

/** Calls of tools, in chat completions. */
export const eachCall = (check: (call: any, index: number, message: number) => Found) =>
  eachMessage(({ tool_calls }, message) => first(tool_calls, (call, index) => check(call, index, message)));

/** The functions that a request of chat completions offers. */
export const eachFunction =
  (check: (offered: any, index: number) => Found): Refusal =>
  ({ tools }) =>
    first(tools, (tool: any, index) => check(tool.function, index));

/** Calls whose results don't follow at once, and results without such a call. `at` is the message that is out of place. */
export const unpairedCalls = (
  unanswered: (ids: string[], at: number) => Refused,
  uncalled: (at: number) => Refused,
): Refusal =>
  eachMessage(({ role, tool_calls = [], tool_call_id }, index, messages) => {
    const end = messages.findIndex((message, at) => at > index && message.role !== 'tool');
    const results = messages.slice(index + 1, end < 0 ? messages.length : end).map((message) => message.tool_call_id);
    const missing = tool_calls.map(({ id }: any) => id).filter((id: string) => !results.includes(id));
    if (missing.length > 0) return unanswered(missing, index + 1);
    const caller = messages.slice(0, index).findLast((message) => message.role !== 'tool');
    return role === 'tool' && !caller?.tool_calls?.some(({ id }: any) => id === tool_call_id) && uncalled(index);
  });

/**
 * A reply that came with thoughts and is sent back without them. Those of a turn count from its first tool call on;
 * with `onlyCalls`, replies without a call may lack them.
 */
export const withoutThoughts =
  (refuse: (at: number) => Refused, onlyCalls = false): Refusal =>
  ({ messages }) => {
    let hasCalled = false;
    return first(messages, ({ role, tool_calls, reasoning_content }: any, at) => {
      const calls = Boolean(tool_calls?.length);
      if (role === 'user') hasCalled = false;
      hasCalled ||= calls;
      return role === 'assistant' && (onlyCalls ? calls : hasCalled) && !reasoning_content && refuse(at);
    });
  };

/** A refusal that holds only for some requests. */
export const when =
  (applies: (body: any) => boolean, ...refusals: Refusal[]): Refusal =>
  (body, headers) =>
    applies(body) ? first(refusals, (refusal) => refusal(body, headers)) : null;

/**
 * Refusals that come by chance: the first of every three requests to which one may happen meets one, each in its turn. A
 * repeated request passes.
 */
export function byChance(...refusals: Refusal[]): Refusal {
  /** How often it could have happened so far, at each address of the stand-in. */
  const chances = new Map<string, number>();
  return (body, headers) => {
    const address = headers.host ?? '';
    const before = chances.get(address) ?? 0;
    const refused = refusals[Math.floor(before / 3) % refusals.length]!(body, headers);
    if (refused) chances.set(address, before + 1);
    return before % 3 === 0 ? refused : null;
  };
}

export const isBlank = (text: unknown) => typeof text === 'string' && text.trim() === '';
