/** Reads why a service has refused a chat request, as far as its words tell. */
import {
  hasOtherCause,
  inferApiErrorCode,
  isPictureRefusal,
  refusesRequest,
  reportsFailure,
} from '../../base/errors/reply-errors.ts';
import { getApiErrorText } from '../../base/errors/reply-words.ts';
import { isRecord } from '../../base/json.ts';
import type { EgressResult } from '../../platform/egress/index.ts';
import type { SaidWish } from './wishes.ts';

export interface Refusal {
  /** All that the service says, in lower case. */
  words: string;
  payload: any;
  /** Whether the request may do in another form though the words aren't understood. */
  isWorthGuessing: boolean;
}

const REPLY_MEMBERS = ['choices', 'output', 'output_text', 'content'];

/** Whether an answer isn't a reply of the model. Many gateways refuse with the status 200, each in a form of its own. */
export function hasFailed({ ok, payload }: EgressResult): boolean {
  const members = isRecord(payload) ? Object.keys(payload) : [];
  const saysOtherThings = members.length > 0 && !members.some((member) => REPLY_MEMBERS.includes(member));
  return !ok || reportsFailure(payload) || saysOtherThings;
}

/** The refusal in an answer; null if the model has replied, or has failed for a reason that the request has no part in. */
export function refusalIn(result: EgressResult): Refusal | null {
  const { ok, status, payload, rawText } = result;
  if (!hasFailed(result)) return null;
  // The rest of the answer may quote the request.
  const words = getApiErrorText(payload, payload ? '' : rawText).toLowerCase();
  // llama.cpp refuses with 500, like broken servers.
  const isRefused = ok || refusesRequest(status);
  const isLlamaCpp = payload?.error?.code === 500 && payload.error.type === 'server_error';
  if (!isRefused && status !== 500 && !ODDLY_SENT.some((said) => said.test(words))) return null;
  const cause = inferApiErrorCode(ok ? 400 : status, payload, rawText);
  const isBroken = cause === 'UPSTREAM_UNAVAILABLE' && status < 500;
  const isElsewhere = isBroken || hasOtherCause(cause) || isPictureRefusal(new Error(words));
  return { words, payload, isWorthGuessing: (isRefused || isLlamaCpp) && !isElsewhere };
}

/** How llama.cpp and OpenRouter refuse tools. */
const TOOLS_REFUSED = /tools param requires|support tool use/;

/** What comes with a status that usually means something else: a broken server, an unknown address, an empty account. */
const ODDLY_SENT = [TOOLS_REFUSED, /supported in \S*\/responses/, /fewer max_tokens/];

const THINKING_FIELDS = ['thinking', 'enable_thinking', 'reasoning_effort', 'reasoning', 'output_config'];
const REFUSABLE_FIELDS = [...THINKING_FIELDS, 'tools', 'temperature', 'top_p', 'stream', 'stream_options'];

const COMPLAINT =
  /unrecognized|unsupported|unknown|unexpected|invalid|deprecated|cannot both|may only|not (permitted|support)|extra inputs|restricted to|非法|不支持/;

/** Complaints that name the field. Both patterns must match, since a field may also be mentioned in passing. */
const WORDINGS: readonly [field: RegExp, complaint: RegExp][] = [
  [/reasoning_effort/, /(not |un)supported|invalid|unknown|(must|should) be|unrecognized|extra inputs/],
  [/\bthinking\b/, /thinking\W* is (not |un)(supported|known)|not support thinking|unrecognized|extra inputs/],
  [/\bthinking\b/, /unsupported_parameter.*thinking|unknown (parameter|name|field)\W*thinking/],
  [
    /\bthinking\b/,
    /unsupported (parameter\W?s?\W+thinking|thinking type)|not support param\w*\W+thinking|engages in thinking/,
  ],
  [/\bthinking\b/, /both ["']?thinking["']? and ["']?reasoning_effort/],
  [/\btools\b/, COMPLAINT],
  [/\b(temperature|top_p|stream_options)\b/, COMPLAINT],
  [/\b(temperature|top_p)\b/, /\b((must|should) be|range)\b/],
  [/\b(enable_thinking|reasoning|output_config)\b/, COMPLAINT],
];

/** Complaints that call the field by another name, or name it only to recommend another one. */
const PARAPHRASES: readonly [field: string, complaint: RegExp][] = [
  ['output_config', /not support the effort parameter/], // Anthropic's older models
  ['reasoning_effort', /not support parameter reasoningeffort|invalid reasoning value/], // xAI, Ollama
  ['reasoning_effort', /when reasoning_effort is set|combination of reasoning_effort and/], // DeepSeek, Volcengine
  // Models that always think: Anthropic's, Google's, Zhipu's.
  ['thinking', /thinking\.type\.\w+\W+is not supported|turn thinking off|only works in thinking mode|不支持关闭思考/],
  ['max_tokens', /use \W*max_completion_tokens/], // OpenAI's newer models
  // Without a limit, the model's own applies, which the refused one exceeds.
  [
    'max_tokens',
    /\d( tokens)? (in|for) the (completion|output)|max_(total|new)_tokens\W.*must be|max_(completion_)?tokens\W+(is (not supported|too large)|must be less)|range of \W*max_tokens|max_tokens\W+参数非法|max_tokens\W.*expected a value <=/,
  ],
  ['stream', /streaming\W+(is )?(not |un)supported|not support stream|verified to stream/], // OpenAI, for new accounts
  ['tools', TOOLS_REFUSED],
  ['tools', /tool choice requires/], // vLLM started without a parser for tool calls
  ['tools', /function call\w* is not (supported|enabled)|not support function call/], // the model lacks tools
];

/** The field that a reply with status 400 refuses; null when it names none that can be left out. */
export const rejectedRequestParam = ({ status, payload, rawText }: EgressResult): string | null =>
  status === 400 ? refusedField(payload, getApiErrorText(payload, rawText).toLowerCase()) : null;

function refusedField(payload: any, words: string): string | null {
  // OpenAI names the member within the field, such as "reasoning.effort".
  const params = [payload?.error?.param, payload?.detail?.error?.param].map((param) =>
    String(param).trim().replace(/\..*/, ''),
  );
  const named = params.find((param) => REFUSABLE_FIELDS.includes(param));
  if (named) return named;

  const paraphrase = PARAPHRASES.find(([, complaint]) => complaint.test(words));
  if (paraphrase) return paraphrase[0];
  const wording = WORDINGS.find(([field, complaint]) => field.test(words) && complaint.test(words));
  return wording?.[0].exec(words)?.[0] ?? null;
}

/** The words with which a service says that it doesn't know a field. Otherwise it refuses the value. */
export const UNKNOWN_FIELD =
  /unrecognized|unknown (parameter|field|name|argument)|unsupported (parameter|argument|field)|not support param|extra inputs|property .{1,40} is unsupported/;

/** The wish that a refusal is about, and the refused field of it; null if the words name none of the request's. */
export function refusedWish({ words, payload }: Refusal, said: readonly SaidWish[]) {
  const field = refusedField(payload, words);
  const isNamed = (name: string) => name.includes('_') && words.includes(name) && COMPLAINT.test(words);
  for (const isRefused of [(name: string) => name === field, isNamed]) {
    const wish = said.find(({ fields }) => Object.keys(fields).some(isRefused));
    if (wish) return { wish, fields: Object.keys(wish.fields).filter(isRefused) };
  }
  // Services also speak of thinking in general, whatever the field is called.
  const thinking = said.find(({ kind, fields }) => kind === 'thinking' && Object.keys(fields).length > 0);
  const isGeneral = THINKING_FIELDS.includes(field ?? '') && !UNKNOWN_FIELD.test(words);
  return thinking && isGeneral ? { wish: thinking, fields: [] } : null;
}
