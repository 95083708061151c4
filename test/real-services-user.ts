/** A user who talks with the persona over the stand-in of a real service, and has her do things. */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { createAdaptorServer } from '@hono/node-server';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { agentToolOptions } from '../client/agent/asking.ts';
import { OPERATIONS } from '../client/agent/index.ts';
import { carryOut } from '../client/agent/loop.ts';
import { OstrelOps } from '../client/agent/ops.ts';
import { agentPromptTexts } from '../client/agent/prompt-texts.ts';
import { handleUserInput } from '../client/chat/turn/answer.ts';
import { isPendingToolReply } from '../client/chat/turn/tool-replies.ts';
import { turnEvents } from '../client/chat/turn/turn.ts';
import { state } from '../client/state/app-state.ts';
import type { ChatMessage, Conversation } from '../client/state/records.ts';
import { freshSettings } from '../client/state/settings/defaults.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { openEgress } from '../server/egress/egress.ts';
import type { Log } from '../server/log/log.ts';
import { relayRoutes } from '../server/relay/routes.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { emptyStore } from './memory-store.ts';
import { message } from './messages.ts';
import { answersLike, exchanges, REAL_SERVICES, type RealServiceName } from './real-services.ts';
import type { RealService } from './real-services/service.ts';
import { FAULTS } from './service-faults.ts';
import { provideAgent } from './services.ts';

const NAMES = Object.keys(REAL_SERVICES) as RealServiceName[];
const SERVICES: Readonly<Record<string, RealService>> = { ...REAL_SERVICES, ...FAULTS };

export let provider: FakeProvider;
export let conversation: Conversation;
/** The service that the user has chosen. */
let chosen: RealService;
/** The steps that the persona still takes before she answers. */
let steps = 0;
/** What she does after her first reply. */
let acting = Promise.resolve();

const relay = createAdaptorServer(
  relayRoutes(
    { write() {} } as Partial<Log> as Log,
    openEgress(() => []),
  ).routes,
);

beforeAll(async () => {
  for (const method of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  provider = await startFakeProvider();
  await once(relay.listen(0, '127.0.0.1'), 'listening');
  const { fetch } = globalThis;
  // The relay is the page's own, since it decides on the headers. It only finds the stand-in at each address.
  vi.stubGlobal('fetch', async (path: string, request: RequestInit) => {
    if (path.startsWith(provider.url)) return fetch(path, request);
    if (!path.endsWith(ROUTES.relay)) return Response.json({ ok: true });
    const asked = await new Response(request.body).json();
    const body = JSON.stringify({ ...asked, url: provider.url + new URL(asked.url).pathname });
    return fetch(`http://127.0.0.1:${(relay.address() as AddressInfo).port}${ROUTES.relay}`, { ...request, body });
  });
  provider.answer((request, response) => {
    if (steps === 0) return answersLike(chosen, { text: replyTo() })(request, response);
    const toolCalls = [{ name: 'save_file', arguments: `{"path":"${steps}.md","content":"诗"}` }];
    const prompt = JSON.stringify(request.json);
    // A model that reads of tools and has none writes its call as text, which does nothing.
    const knowsTags = prompt.includes('[操作:保存文件 ') && !prompt.includes('能调用工具时');
    const text = knowsTags ? `[操作:保存文件 ${steps}.md|诗]` : `save_file ${toolCalls[0]!.arguments}`;
    return answersLike(chosen, request.json.tools ? { text: '', toolCalls } : { text })(request, response);
  });

  for (const operation of OPERATIONS) OstrelOps.define(operation);
  OstrelOps.setExec('file_write', async () => ({ ok: true, text: `已保存，还剩 ${--steps} 篇` }));
  provideAgent({
    agentToolOptions,
    promptTexts: agentPromptTexts,
    carryOut: (...reply) => void (acting = carryOut(...reply)),
  });
});
afterAll(async () => {
  relay.close();
  await provider.close();
});

/** What the user learned of the last turn besides the reply. */
let thoughts = '';
let failure: unknown;
turnEvents.add((event) => {
  if (event.type === 'reasoning') thoughts += event.text;
  if (event.type === 'end') failure = event.failure;
});

/** How services hear that they shouldn't think. Some do nevertheless. */
const USUAL_SWITCHES = { thinking: { type: 'disabled' }, enable_thinking: false };
/** Those that a service may only be found to have, so that it thinks before its first reply. */
const ALL_SWITCHES = {
  ...USUAL_SWITCHES,
  reasoning_effort: 'none',
  reasoning: { effort: 'none' },
  chat_template_kwargs: { enable_thinking: false, thinking: false },
};

const replyTo = () => `第 ${conversation.messages.filter(({ role }) => role === 'user').length} 句，答好了。`;

let port = 1000;
/** Each test sends messages of its own: what she has done for one is kept by its id. */
export const nextId = () => `u${port}-${conversation.messages.length}`;

beforeEach(() => {
  emptyStore();
  conversation = { id: 'c', messages: [] };
  Object.assign(state, { conversations: [conversation], currentConversationId: 'c', _visionHintShown: true });
  // What the page has learned about an address doesn't reach the next test, as each has a port of its own.
  port += 1;
  state.settings = {
    ...freshSettings(),
    ttsProviderMigrated: true,
    chatProviders: Object.entries(SERVICES).map(([id, { baseUrl, format, model }]) => {
      const address = Object.assign(new URL(baseUrl), { port }).href.replace(/\/$/, '');
      return { id, name: id, apiFormat: format, baseUrl: address, model: '', selectedModels: [model] };
    }),
    chatProviderKeys: Object.fromEntries(Object.keys(SERVICES).map((id) => [id, 'sk'])),
  };
});

export function choose(name: string) {
  chosen = SERVICES[name]!;
  const { model } = chosen;
  const pair = { providerId: name, model };
  Object.assign(state.settings, { defaultChatModel: pair, visionProviderId: name, visionModel: model });
}

/** Sends a message, and expects the persona's answer to it, after all that she does. */
export async function say(more: Partial<ChatMessage> = {}, toDo = 0) {
  steps = toDo;
  const isFirst = provider.requests.every(({ refusal }) => refusal);
  const sent = message(nextId(), 'user', { text: '写三首诗，存到桌面', ...more });
  conversation.messages.push(sent);
  acting = Promise.resolve();
  thoughts = '';
  await handleUserInput(sent);
  await acting;
  const shown = conversation.messages.filter(({ id, hidden }) => !hidden && !isPendingToolReply(id));
  expect(shown.at(-1), String(failure ?? shown.at(-1)!.text)).toMatchObject({ role: 'ai', text: replyTo() });
  expect(steps).toBe(0);

  const { thinks, thoughtsIn, hasNoTools = false } = chosen;
  const answered = provider.requests.at(-1)!.json;
  // Until the first reply, a service may seem to take none.
  if (!isFirst) expect(!answered.tools, 'she has no operations').toBe(hasNoTools);
  const hasThought = thinks?.(answered) ?? false;
  if (state.settings.thinkingMode) {
    expect(hasThought, 'she thinks').toBe(Boolean(thinks));
    if (thinks && !['nowhere', 'text'].includes(thoughtsIn!)) expect(thoughts, 'thoughts').not.toBe('');
  } else if (!thinks?.(isFirst ? USUAL_SWITCHES : ALL_SWITCHES)) {
    expect(hasThought, 'she thinks').toBe(false);
    expect(thoughts, 'thoughts').toBe('');
  }
}

export const think = (thinkingEffort = 'high') => Object.assign(state.settings, { thinkingMode: true, thinkingEffort });

export const task = () => say({}, 3);

export async function taskAndMore() {
  await task();
  await say();
}

/** These look only at the fields of a request, so what was said before makes no difference to them. */
const FIELDS_ONLY: readonly RealServiceName[] = [
  'z.ai',
  'zhipu older',
  'stepfun',
  'dashscope',
  'dashscope older',
  'siliconflow',
  'siliconflow like anthropic',
  'modelscope',
  'xai',
  'nvidia',
  'nvidia with glm',
  'openrouter',
  'openrouter with nvidia',
  'openrouter on a bad day',
  'litellm',
  'gateway always thinking',
  'gateway behind cloudflare',
  'new-api',
  'agentrouter',
  'aihubmix',
  'ollama',
  'ollama without thinking',
  'llama.cpp',
  'vllm',
];

function canMatter(service: RealServiceName, what: string): boolean {
  if (what.includes('picture')) return !REAL_SERVICES[service].isBlind;
  return !(/^after|greeting/.test(what) && FIELDS_ONLY.includes(service));
}

/** Does something with a service. Whatever fails, the requests tell why. */
export async function trying(service: string, act: () => Promise<unknown>) {
  choose(service);
  provider.requests.length = 0;
  await act().catch((error: Error) => {
    throw new Error(`${error.message}\n${exchanges(provider.requests)}`, { cause: error });
  });
}

/** Has the user do all this with each service for which it can matter, by what it is called. */
export function tryWithAll(acts: Record<string, () => Promise<unknown>>) {
  const cells = Object.entries(acts).flatMap(([what, act]) =>
    NAMES.filter((service) => canMatter(service, what)).map((service) => [service, what, act] as const),
  );
  test.for(cells)('%s: %s', async ([service, , act], { annotate }) => {
    await trying(service, act).finally(() => annotate(`${provider.requests.length} requests`));
  });
}

/** The service refuses nothing any more. */
export const relent = () => void (chosen = { ...chosen, refusals: [] });
