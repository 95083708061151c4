import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { message } from '../../test/messages.ts';
import { hasPicture } from '../../test/provider-dialects.ts';
import {
  conversation,
  nextId,
  provider,
  relent,
  say,
  taskAndMore,
  think,
  trying,
  tryWithAll,
} from '../../test/real-services-user.ts';
import { FAULTS } from '../../test/service-faults.ts';
import type { PhonePlugins } from '../platform/phone/shell.ts';
import { openSettings, startSettings } from '../settings/index.ts';
import { openProviderDetail } from '../settings/models/navigation.ts';
import { state } from '../state/app-state.ts';
import { keepSentPicture } from '../state/sent-pictures.ts';
import { byId } from '../ui/elements.ts';
import { agentToolOptions } from './asking.ts';
import { defineTool } from './operations/mcp/operation.ts';
import { OstrelOps } from './ops.ts';

/** The phone shell's way to the providers, which can't stream. */
const phone = vi.hoisted(() => ({ http: null as PhonePlugins['ByokHttp'] | null }));
vi.mock('../platform/edition.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getNativeByokHttpPlugin: () => phone.http,
}));
vi.mock('../base/pause.ts', () => import('../../test/no-pauses.ts'));

beforeAll(startSettings);
beforeEach(() => void (phone.http = null));

async function showPictures() {
  // A picture needs no words, and none are left of it in the next request.
  await say({ id: withPicture(), text: '' });
  expect(provider.requests.some(hasPicture)).toBe(true);
  await say();
}

/** The id of a message that is sent with a picture. */
function withPicture(): string {
  const id = nextId();
  keepSentPicture(id, { conversationId: 'c', dataUrls: ['data:image/png;base64,AAAA'] });
  return id;
}

async function workFromPicture() {
  await say({ id: withPicture() }, 3);
  expect(provider.requests.filter(({ refusal }) => !refusal).map(hasPicture)).not.toContain(false);
  await say();
  expect(hasPicture(provider.requests.at(-1)!)).toBe(false);
}

/** What users do every day. */
tryWithAll({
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
  'the connection test': async () => {
    byId('customModalTitle').textContent = '';
    openSettings();
    openProviderDetail('chat', state.settings.defaultChatModel.providerId);
    document.querySelector<HTMLElement>('.cpc-test-model')!.click();
    const title = await vi.waitUntil(() => byId('customModalTitle').textContent);
    byId('customModalConfirmBtn').click();
    expect(title, byId('customModalMessage').textContent).toBe('对话连接正常');
  },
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
    expect(provider.requests.length - before).toBeLessThanOrEqual(4);

    const whole = usual || fieldsOf(provider.requests[0]);
    if (!provokedBy) relent();
    await say();
    expect(fieldsOf()).toEqual(whole);
  }),
);
