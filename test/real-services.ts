/**
 * Stand-ins for real chat services. Each refuses what the real one refuses, in its own words, and otherwise answers.
 * A new model is a row in `real-services/`, a new refusal a line in that row.
 */
import { CHAT_API_FORMATS, type ChatApiFormat } from '../client/state/config/formats.ts';
import { json, type Answer, type ReceivedRequest } from './fake-provider.ts';
import { speaks, type Speech } from './provider-dialects.ts';
import { anthropicServices } from './real-services/anthropic.ts';
import { servicesInChina } from './real-services/china.ts';
import { servicesElsewhere } from './real-services/elsewhere.ts';
import { gateways } from './real-services/gateways.ts';
import { localServers } from './real-services/local.ts';
import { openAIServices } from './real-services/openai.ts';
import { effortIn, randomText, type RealService } from './real-services/service.ts';
import { first } from './refusals.ts';

export const REAL_SERVICES = {
  ...openAIServices,
  ...anthropicServices,
  ...servicesInChina,
  ...servicesElsewhere,
  ...gateways,
  ...localServers,
} as const;

export type RealServiceName = keyof typeof REAL_SERVICES;

/** Refuses what a real service refuses, and otherwise speaks like `speaks(speech)`, in that service's manner. */
export const answersAs = (name: RealServiceName, speech: Speech = {}): Answer =>
  answersLike(REAL_SERVICES[name], speech);

export function answersLike(service: RealService, speech: Speech = {}): Answer {
  return (request, response) => {
    const format = formatOf(request);
    if (!format) return speaks(speech)(request, response);
    const refusals = format === service.format ? service.refusals : service.also?.[format];
    if (!refusals) return json({ error: 'Not Found', path: request.path }, 404)(request, response);

    const { json: body, headers } = request;
    const refused = first(refusals, (refusal) => refusal(body, headers));
    if (!refused) {
      if (!isSpentOnThoughts(service, body)) return speaks(inManner(service, speech, body))(request, response);
      request.refusal = 'only thoughts, which took all tokens';
      const nothing = { ...speech, text: '', toolCalls: [], tokens: Infinity };
      return speaks(inManner(service, nothing, body))(request, response);
    }

    const text = typeof refused.body === 'string' ? refused.body : JSON.stringify(refused.body);
    request.refusal = `${refused.status} ${text}`;
    const textType = text.startsWith('data:') ? 'text/event-stream' : 'text/plain';
    const isText = typeof refused.body === 'string';
    response.writeHead(refused.status, { 'content-type': isText ? textType : 'application/json' }).end(text);
  };
}

const LONG_FIELDS = ['messages', 'input', 'system', 'instructions', 'tools'];

/** What was asked and refused, a line for each chat request: its fields, but for the long ones, and the answer. */
export function exchanges(requests: readonly ReceivedRequest[]): string {
  return requests
    .filter(formatOf)
    .map(({ path, json: body, refusal }) => {
      const fields = JSON.stringify(body, (name, value) => (LONG_FIELDS.includes(name) ? undefined : value));
      const roles = (body.messages ?? body.input ?? []).map(({ role, type }: any) => role ?? type).join(' ');
      return `${path} ${fields}, ${body.tools?.length ?? 0} tools, [${roles}]\n  → ${refusal ?? 'answered'}`;
    })
    .join('\n');
}

const RESOURCES: Record<ChatApiFormat, string> = {
  'openai-compatible': 'completions',
  anthropic: 'messages',
  'openai-responses': 'responses',
};

/** The format of a chat request, by its path; undefined for any other request. */
function formatOf({ path }: ReceivedRequest): ChatApiFormat | undefined {
  const resource = new URL(path, 'http://provider').pathname.split('/').at(-1)!;
  return (Object.keys(CHAT_API_FORMATS) as ChatApiFormat[]).find((format) => RESOURCES[format] === resource);
}

function inManner(service: RealService, speech: Speech, body: any): Speech {
  const { thinks, thoughtsIn = 'reasoning_content', callId = () => `call_${randomText(24)}`, callExtra } = service;
  const callsBefore = (body.messages ?? []).flatMap(({ tool_calls }: any) => tool_calls ?? []).length;
  const toolCalls = speech.toolCalls?.map((call, index) => {
    return { id: callId(call.name, callsBefore + index), extra_content: callExtra, ...call };
  });
  const thoughts = thinks?.(body) ? (speech.reasoning ?? '用户在等我的回答。') : '';
  const reply: Speech = { ...speech, toolCalls, passOn: service.passOn && ((events) => service.passOn!(events, body)) };
  if (thoughtsIn === 'nowhere') return { ...reply, reasoning: '' };
  if (thoughtsIn !== 'text') return { ...reply, reasoning: thoughts, reasoningField: thoughtsIn };
  const { text = '你好。' } = reply;
  const opening = thoughts && `<think>\n${thoughts}\n</think>\n\n`;
  return { ...reply, reasoning: '', text: (request) => opening + (typeof text === 'function' ? text(request) : text) };
}

/**
 * Whether the reply ends before its first word, since thoughts count as output. How many there are is a rough measure: few
 * for a test of the connection, many where the prompt is a persona's, unless little is asked for.
 */
function isSpentOnThoughts({ thinks, thoughtTokens }: RealService, body: any): boolean {
  const isShort = JSON.stringify(body).length < 1000 || ['low', 'minimal'].includes(effortIn(body)!);
  const limit = body.max_tokens ?? body.max_completion_tokens ?? body.max_output_tokens ?? Infinity;
  return Boolean(thinks?.(body)) && limit < (thoughtTokens ?? (isShort ? 200 : 1500));
}
