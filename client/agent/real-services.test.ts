import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { createAdaptorServer } from '@hono/node-server';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ROUTES } from '../../common/protocol/routes.ts';
import { openEgress } from '../../server/egress/egress.ts';
import type { Log } from '../../server/log/log.ts';
import { relayRoutes } from '../../server/relay/routes.ts';
import { startFakeProvider, type FakeProvider } from '../../test/fake-provider.ts';
import { emptyStore } from '../../test/memory-store.ts';
import { message } from '../../test/messages.ts';
import { hasPicture } from '../../test/provider-dialects.ts';
import { answersLike, exchanges, REAL_SERVICES, type RealServiceName } from '../../test/real-services.ts';
import type { RealService } from '../../test/real-services/service.ts';
import { FAULTS } from '../../test/service-faults.ts';
import { provideAgent } from '../../test/services.ts';
import { handleUserInput } from '../chat/turn/answer.ts';
import { isPendingToolReply } from '../chat/turn/tool-replies.ts';
import { turnEvents } from '../chat/turn/turn.ts';
import type { PhonePlugins } from '../platform/phone/shell.ts';
import { openSettings, startSettings } from '../settings/index.ts';
import { openProviderDetail } from '../settings/models/navigation.ts';
import { state } from '../state/app-state.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';
import { keepSentPicture } from '../state/sent-pictures.ts';
import { freshSettings } from '../state/settings/defaults.ts';
import { byId } from '../ui/elements.ts';
import { agentToolOptions } from './asking.ts';
import { OPERATIONS } from './index.ts';
import { defineTool } from './operations/mcp/operation.ts';
import { carryOut } from './loop.ts';
import { OstrelOps } from './ops.ts';
import { agentPromptTexts } from './prompt-texts.ts';

/** The phone shell's way to the providers, which can't stream. */
const phone = vi.hoisted(() => ({ http: null as PhonePlugins['ByokHttp'] | null }));
vi.mock('../platform/edition.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getNativeByokHttpPlugin: () => phone.http,
}));

const NAMES = Object.keys(REAL_SERVICES) as RealServiceName[];
const SERVICES: Readonly<Record<string, RealService>> = { ...REAL_SERVICES, ...FAULTS };

let provider: FakeProvider;
let conversation: Conversation;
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
  const { fetch, setTimeout } = globalThis;
  // The relay is the page's own, since it decides on the headers. It only finds the stand-in at each address.
  vi.stubGlobal('fetch', async (path: string, request: RequestInit) => {
    if (path.startsWith(provider.url)) return fetch(path, request);
    if (!path.endsWith(ROUTES.relay)) return Response.json({ ok: true });
    const asked = await new Response(request.body).json();
    const body = JSON.stringify({ ...asked, url: provider.url + new URL(asked.url).pathname });
    return fetch(`http://127.0.0.1:${(relay.address() as AddressInfo).port}${ROUTES.relay}`, { ...request, body });
  });
  // The pauses between attempts pass at once.
  vi.stubGlobal('setTimeout', (act: () => void, ms: number, ...rest: unknown[]) =>
    setTimeout(act, [800, 1000, 2000].includes(ms) ? 0 : ms, ...rest),
  );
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
  await startSettings();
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

beforeEach(() => {
  emptyStore();
  conversation = { id: 'c', messages: [] };
  Object.assign(state, { conversations: [conversation], currentConversationId: 'c', _visionHintShown: true });
  // What the page has learned about an address doesn't reach the next test, as each has a port of its own.
  port += 1;
  phone.http = null;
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

function choose(name: string) {
  chosen = SERVICES[name]!;
  const { model } = chosen;
  const pair = { providerId: name, model };
  Object.assign(state.settings, { defaultChatModel: pair, visionProviderId: name, visionModel: model });
}

/** Sends a message, and expects the persona's answer to it, after all that she does. */
async function say(more: Partial<ChatMessage> = {}, toDo = 0) {
  steps = toDo;
  const isFirst = provider.requests.every(({ refusal }) => refusal);
  const sent = message(`u${conversation.messages.length}`, 'user', { text: '写三首诗，存到桌面', ...more });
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

const think = (thinkingEffort = 'high') => Object.assign(state.settings, { thinkingMode: true, thinkingEffort });

async function showPictures() {
  // A picture needs no words, and none are left of it in the next request.
  await say({ id: withPicture(), text: '' });
  expect(provider.requests.some(hasPicture)).toBe(true);
  await say();
}

/** The id of a message that is sent with a picture. */
function withPicture(): string {
  const id = `u${conversation.messages.length}`;
  keepSentPicture(id, { conversationId: 'c', dataUrls: ['data:image/png;base64,AAAA'] });
  return id;
}

async function workFromPicture() {
  await say({ id: withPicture() }, 3);
  expect(provider.requests.filter(({ refusal }) => !refusal).map(hasPicture)).not.toContain(false);
  await say();
  expect(hasPicture(provider.requests.at(-1)!)).toBe(false);
}

const task = () => say({}, 3);

async function taskAndMore() {
  await task();
  await say();
}

/** A conversation that another service has led so far. */
async function goOnFrom(service: RealServiceName) {
  const next = state.settings.defaultChatModel.providerId;
  choose(service);
  await task();
  provider.requests.length = 0;
  choose(next);
  await say();
  await task();
}

/** What users do every day. */
const EVERY_DAY: Record<string, () => Promise<unknown>> = {
  'a message': say,
  'a message with settings of the user’s': () => {
    Object.assign(state.settings, { optTemperature: 0.7, optTopP: 0.9 });
    return say();
  },
  'a message, thinking': () => (think(), say()),
  'a picture': showPictures,
  'a picture, described': () => ((state.settings.visionEnabled = true), showPictures()),
  'a task': taskAndMore,
  'a task with a picture': workFromPicture,
  'a task, thinking': () => (think('max'), taskAndMore()),
  'thinking on, and off again': async () => {
    await task();
    think();
    await task();
    state.settings.thinkingMode = false;
    await say();
  },
  'a greeting, and messages in a row': () => {
    const texts = ['你回来啦。', '今天想做什么？'].map((text, at) => message(`g${at}`, 'ai', { text }));
    conversation.messages.push(...texts, message('first', 'user', { text: '在吗' }));
    return say();
  },
  'a task on the phone, thinking': () => {
    phone.http = {
      async post({ url, headers, body }) {
        const response = await fetch(provider.url + new URL(url).pathname, { method: 'POST', headers, body });
        return { ok: response.ok, status: response.status, body: await response.text() };
      },
    };
    think();
    return taskAndMore();
  },
  'after Kimi': () => goOnFrom('kimi'),
  'after OpenAI, thinking': () => (think(), goOnFrom('openai')),
  'after a thinking model': () => (think(), goOnFrom('z.ai')),
  'the connection test': async () => {
    byId('customModalTitle').textContent = '';
    openSettings();
    openProviderDetail('chat', state.settings.defaultChatModel.providerId);
    document.querySelector<HTMLElement>('.cpc-test-model')!.click();
    const title = await vi.waitUntil(() => byId('customModalTitle').textContent);
    byId('customModalConfirmBtn').click();
    expect(title, byId('customModalMessage').textContent).toBe('对话连接正常');
  },
};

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

const cells = Object.entries(EVERY_DAY).flatMap(([what, act]) =>
  NAMES.filter((service) => canMatter(service, what)).map((service) => [service, what, act] as const),
);

/** Does something with a service. Whatever fails, the requests tell why. */
async function trying(service: string, act: () => Promise<unknown>) {
  choose(service);
  provider.requests.length = 0;
  await act().catch((error: Error) => {
    throw new Error(`${error.message}\n${exchanges(provider.requests)}`, { cause: error });
  });
}

test.for(cells)('%s: %s', async ([service, , act], { annotate }) => {
  await trying(service, act).finally(() => annotate(`${provider.requests.length} requests`));
});

/** Other programs describe their tools as they like. Some services refuse a whole request for it. */
const LOOSE_SCHEMAS = [{ value: { description: '要记的事' } }, { tags: { type: 'array' } }, {}];

test.for(['kimi', 'gemini', 'openai', 'openai responses'] as const)(
  '%s: a tool whose schema it refuses takes no other tool away',
  (service) =>
    trying(service, async () => {
      const own = agentToolOptions()!.tools!.map((tool) => tool.function.name);
      const server = { id: 'notes', name: '笔记', ok: true, enabled: true, tools: [] };
      Object.assign(state.settings, { mcpServers: [server] });
      const names = LOOSE_SCHEMAS.map((properties, at) =>
        defineTool(server, { name: `note${at}`, description: '', inputSchema: { type: 'object', properties } }),
      );
      try {
        await taskAndMore();
        const offered: any[] = provider.requests.at(-1)!.json.tools ?? [];
        const offeredNames = offered.map((tool) => tool.name ?? tool.function.name);
        expect(offeredNames).toEqual(expect.arrayContaining(own));
      } finally {
        for (const name of names) OstrelOps.undefine(name!);
      }
    }),
);

const fieldsOf = (request = provider.requests.at(-1)!) => Object.keys(request.json);

test.for(Object.entries(FAULTS))('%s: no use in trying, and nothing is switched off', ([name, { provokedBy }]) =>
  trying(name, async () => {
    if (provokedBy) await say();
    const before = provider.requests.length;
    const usual = provokedBy && fieldsOf();
    await expect(say({ text: provokedBy ?? '在吗？' })).rejects.toThrow();
    expect(provider.requests.length - before).toBeLessThanOrEqual(3);

    const whole = usual || fieldsOf(provider.requests[0]);
    if (!provokedBy) chosen = { ...chosen, refusals: [] };
    await say();
    expect(fieldsOf()).toEqual(whole);
  }),
);
