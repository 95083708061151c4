/**
 * Leaves out the fields that a gateway refuses, since no set of fields suits all. The request is retried without such a
 * field, and the page remembers the refusal, so that later requests succeed at once.
 */
import { getApiErrorText, reportsFailure } from '../../base/errors/reply-errors.ts';
import type { EgressResult } from '../../platform/egress/index.ts';
import { stripChatFunctionSuffix, withoutLogin } from '../base-url.ts';
import type { RequestBody, WireFormat } from './wire-format.ts';

const MAX_RETRIES = 3;

// The refusals, in memory only: a single odd failure must not downgrade a gateway for good.
const rejectedKeys = new Set<string>();

/**
 * Identifies a refusal by one model. The same model may take another value of the field: some can't do without thinking,
 * and others take a lower limit. Only tools are refused whatever they are.
 */
function rejectionKey(baseUrl: string, model: string, field: string, value: unknown): string {
  const refused = field === 'tools' ? '' : JSON.stringify(value);
  return [stripChatFunctionSuffix(baseUrl), model.trim(), field, refused].join('|');
}

function isRejected(baseUrl: string, model: string, field: string, value?: unknown): boolean {
  return rejectedKeys.has(rejectionKey(baseUrl, model, field, value));
}

/** Whether this model may get tools: its gateway hasn't refused them so far. */
export const toolsAllowedFor = (baseUrl: string, model: string) => !isRejected(baseUrl, model, 'tools');

function noteRejected(base: string, model: string, field: string, value: unknown) {
  if (isRejected(base, model, field, value)) return;
  rejectedKeys.add(rejectionKey(base, model, field, value));
  const where = `(base=${withoutLogin(base)})`;
  if (field === 'tools') console.warn(`[Provider] 网关不接受 tools，本次运行内该地址改走文本标签通道 ${where}`);
  else if (THINKING_FIELDS.includes(field))
    console.warn(`[Provider] 网关不接受思考参数 ${field}，本次会话内该地址不再发送 ${where}`);
}

/**
 * Sends a request, and retries without refused fields. `write` writes it anew each time, since a prompt differs without
 * tools. `sent` is the body of the last request.
 */
export async function sendWithoutRefusedFields(
  write: () => RequestBody,
  { baseUrl, model }: { baseUrl: string; model: string },
  send: (body: RequestBody) => Promise<EgressResult>,
  { needs, insteadOf }: Pick<WireFormat, 'needs' | 'insteadOf'>,
): Promise<{ result: EgressResult; sent: RequestBody }> {
  const base = stripChatFunctionSuffix(baseUrl);
  const isSendable = (field: string, value: unknown) =>
    value !== undefined && (needs.includes(field) || !isRejected(base, model, field, value));
  let dropsLevel = false;
  for (let retries = 0; ; retries += 1) {
    const body = write();
    const sent: RequestBody = {};
    for (const [field, wanted] of Object.entries(body)) {
      const value = [wanted, insteadOf?.(field, body)].find((each) => isSendable(field, each));
      if (value !== undefined && !(dropsLevel && field === 'reasoning_effort')) sent[field] = value;
    }
    const result = await send(sent);
    const named = rejectedRequestParam(asBadRequest(result));
    // Without the switch for thinking, a word about thinking is meant for its level.
    const isLevel = named === 'thinking' && !('thinking' in sent) && 'reasoning_effort' in sent;
    const field = isLevel ? 'reasoning_effort' : named;
    if (!field || needs.includes(field)) return { result, sent };
    if (!(field in sent)) {
      // The refusal was about something else: such errors may quote what was said in the conversation.
      rejectedKeys.delete(rejectionKey(base, model, field, body[field]));
      return { result, sent };
    }

    noteRejected(base, model, field, sent[field]);
    if (retries === MAX_RETRIES) return { result, sent };
    console.warn(`[Provider] gateway rejected "${field}" - retrying without it (base=${withoutLogin(base)})`);
    // Gateways that refuse the switch usually refuse the level, too.
    dropsLevel ||= field === 'thinking';
  }
}

/** How llama.cpp and OpenRouter refuse tools. Their status usually means something else. */
const TOOLS_REFUSED = /tools param requires|support tool use/;

/**
 * Changes the status of a refusal to 400. Servers that validate requests against a schema answer 422, and gateways that
 * have begun their answer 200.
 */
function asBadRequest(result: EgressResult): EgressResult {
  const { ok, status, payload, rawText } = result;
  const isRefusal = ok ? reportsFailure(payload) : status === 422 || TOOLS_REFUSED.test(rawText);
  return isRefusal ? { ...result, status: 400 } : result;
}

const THINKING_FIELDS = ['thinking', 'enable_thinking', 'reasoning_effort', 'reasoning', 'output_config'];
const REFUSABLE_FIELDS = [...THINKING_FIELDS, 'tools', 'temperature', 'top_p', 'stream_options'];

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
  [/\b(enable_thinking|reasoning|output_config)\b/, COMPLAINT],
];

/** Complaints that call the field by another name, or name it only to recommend another one. */
const PARAPHRASES: readonly [field: string, complaint: RegExp][] = [
  ['output_config', /not support the effort parameter/], // Anthropic's older models
  ['reasoning_effort', /not support parameter reasoningeffort|invalid reasoning value/], // xAI, Ollama
  ['max_tokens', /use \W*max_completion_tokens/], // OpenAI's newer models
  // Without a limit, the model's own applies, which the refused one exceeds.
  [
    'max_tokens',
    /max_(completion_)?tokens\W+(is (not supported|too large)|must be less)|range of \W*max_tokens|max_tokens\W+参数非法|max_tokens\W.*expected a value <=/,
  ],
  ['tools', TOOLS_REFUSED],
  ['tools', /tool choice requires/], // vLLM started without a parser for tool calls
  ['tools', /function call\w* is not (supported|enabled)|not support function call/], // the model lacks tools
];

/** The field that a reply with status 400 refuses; null when it names none that can be left out. */
export function rejectedRequestParam({ status, payload, rawText }: EgressResult): string | null {
  if (status !== 400) return null;
  // OpenAI names the member within the field, such as "reasoning.effort".
  const params = [payload?.error?.param, payload?.detail?.error?.param].map((param) =>
    String(param).trim().replace(/\..*/, ''),
  );
  const named = params.find((param) => REFUSABLE_FIELDS.includes(param));
  if (named) return named;

  const text = getApiErrorText(payload, rawText).toLowerCase();
  const paraphrase = PARAPHRASES.find(([, complaint]) => complaint.test(text));
  if (paraphrase) return paraphrase[0];
  const wording = WORDINGS.find(([field, complaint]) => field.test(text) && complaint.test(text));
  return wording?.[0].exec(text)?.[0] ?? null;
}
