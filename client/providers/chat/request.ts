/** Writes a chat request on the terms that are known of its model. */
import { serviceAt } from '../../../common/services.ts';
import { serviceOf } from '../base-url.ts';
import type { ChatCallOptions, ChatTarget, FunctionTool, RequestMessage } from '../types.ts';
import { meetDemands, retellCalls } from './demands.ts';
import { withRoomForThoughts } from './limits.ts';
import { termsOf, thinksAnyway, type Terms } from './terms.ts';
import { detectThinkingVendor, mapThinkingEffort } from './thinking.ts';
import { withFullSchema } from './tool-schemas.ts';
import type { WireFormat } from './wire-format.ts';
import { sayWish, type RequestBody, type SaidWish } from './wishes.ts';

interface ChatRequest {
  body: RequestBody;
  /** What it asks for beyond the talk. */
  said: readonly SaidWish[];
  /** The tools that it offers. */
  tools: readonly FunctionTool[];
  /** The output limit; null for the provider's default. */
  limit: number | null;
  /** Whether the reply may come in pieces. Whoever sends the request says so in it. */
  stream: boolean;
}

export function writeRequest(
  wire: WireFormat,
  messages: RequestMessage[],
  options: ChatCallOptions,
  target: ChatTarget,
  terms: Terms = termsOf(target, Boolean(options.thinking)),
): ChatRequest {
  const thinking = Boolean(options.thinking);
  const effort = thinking ? mapThinkingEffort(options.thinkingEffort, detectThinkingVendor(target)) : null;
  const tools = takenTools(options.tools, target, terms);
  const say = (maxTokens = options.maxTokens) =>
    wire.wishes({ ...options, tools, maxTokens }, effort, target).map((wish) => sayWish(wish, terms));

  const quickly = say();
  // A model that can't be kept from thinking would spend a small limit on its thoughts alone.
  const mayThink = thinksAnyway(target) || quickly.some(({ kind, stillThinks }) => kind === 'thinking' && stillThinks);
  const said = !thinking && mayThink ? say(withRoomForThoughts(options.maxTokens)) : quickly;

  const fitted = meetDemands(messages, terms.demands, serviceOf(target));
  const body = wire.buildBody(terms.without.has('tools') ? retellCalls(fitted) : fitted, target);
  const streaming = sayWish(
    { kind: 'stream', ways: options.stream === false ? [] : [{ fields: { stream: true } }] },
    terms,
  );
  return {
    body: Object.assign(body, ...said.map(({ fields }) => fields)),
    said: [...said, streaming],
    tools,
    limit: limitIn(said),
    stream: 'stream' in streaming.fields,
  };
}

function limitIn(said: readonly SaidWish[]): number | null {
  const [limit] = said.flatMap(({ kind, fields }) => (kind === 'limit' ? Object.values(fields) : []));
  return typeof limit === 'number' ? limit : null;
}

/** The offered tools that the service takes, with schemas as it wants them. */
function takenTools(tools: readonly FunctionTool[] = [], { baseUrl }: ChatTarget, terms: Terms): FunctionTool[] {
  if (terms.without.has('tools')) return [];
  const taken = tools.filter((tool) => !terms.refusedTools.has(tool.function.name));
  return terms.needsFullSchemas || serviceAt(baseUrl) === 'gemini' ? taken.map(withFullSchema) : taken;
}
