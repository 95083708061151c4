import type { Browser, BrowserContext, Page } from 'playwright-core';
import type { MemoryCore } from '../common/memory.ts';
import { ROUTES } from '../common/protocol.ts';
import { revealed, until } from '../test/browser.ts';
import type { FakeProvider, ReceivedRequest } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { serverProcess, type ServerProcess } from '../test/server-process.ts';
import type { Row } from './measure.ts';
import { QUESTIONS, type Talk, TALKS } from './talks.ts';

const MINUTE_MS = 60_000;
const NOTED_UNTIL = '2026-08-20T20:00:00';

/** How many questions bring the memory that answers them into the prompt, against those that the memory can answer. */
export async function measureRemembering(browser: Browser, provider: FakeProvider): Promise<Row[]> {
  const server = await serverProcess();
  const history = { ostrel_open_conversations: JSON.stringify(TALKS.map(conversation)) };
  await server.write({ ...history, ...settings(provider) });
  const context = await browser.newContext({ baseURL: server.url });
  for (const at of TALKS.keys()) await noteDown(context, server, provider, at);
  const memory = JSON.stringify(await memoryOf(server));
  const known = QUESTIONS.filter(({ answer }) => memory.includes(answer)).length;

  const rows: Row[] = [];
  const { OSTREL_BENCH_EMBEDDINGS: embeddings = '' } = process.env;
  for (const [by, binding] of [
    ['words alone', {}],
    ['the vectors of a chat model', { defaultEmbeddingProviderId: 'chat:' }],
    [
      'embeddings',
      embeddings && {
        embeddingProviders: [{ id: 'e', baseUrl: embeddings, model: 'm' }],
        defaultEmbeddingProviderId: 'e',
      },
    ],
  ] as const) {
    if (!binding) continue;
    await server.write({ ...history, ...settings(provider, binding) });
    const missed = await ask(context, provider);
    if (process.env.SHOW) for (const m of missed) console.log(by, m);
    rows.push({
      what: `30 questions: answers in the prompt by ${by}, against those in the memory`,
      unit: '',
      ours: QUESTIONS.length - missed.length,
      yardstick: known,
    });
  }
  await context.close();
  await server.end();
  return rows;
}

const settings = (provider: FakeProvider, more = {}) => ({
  ostrel_open_current_conv: '',
  ostrel_open_settings: JSON.stringify({
    announcementAgreed: true,
    chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
    ...more,
  }),
});

const conversation = ({ title, said }: Talk, index: number) => ({
  id: `t${index}`,
  title,
  messages: said
    .trim()
    .split(/[\n｜]/)
    .map((text, at) => ({ id: `t${index}_${at}`, role: at % 2 ? 'ai' : 'user', text, timestamp: '20:15:00' })),
});

async function memoryOf(server: ServerProcess): Promise<MemoryCore> {
  return (await (await fetch(`${server.url}${ROUTES.memoryCore}`)).json()).core;
}

/** On the evening of the conversation, the user has it summarised. */
async function noteDown(context: BrowserContext, server: ServerProcess, provider: FakeProvider, at: number) {
  const { date, diary } = TALKS[at]!;
  provider.answer(speaks({ text: (request) => JSON.stringify(notes(at, request)) }));
  await server.write({ ostrel_open_current_conv: `t${at}` });
  const [year, month, day] = date.match(/\d+/g)!.map(Number);
  const page = await openAt(context, new Date(year!, month! - 1, day, 22));
  await page.locator('#headerMemoryBtn').click();
  await until(async () => (await memoryOf(server)).diary.some(({ content }) => content === diary));
  await page.close();
}

async function openAt(context: BrowserContext, time: Date): Promise<Page> {
  const page = await context.newPage();
  await page.clock.install({ time });
  await page.goto('/');
  await revealed(page);
  return page;
}

/** What a competent model answers: first the notes of the conversation, then all that holds, old and new. */
function notes(at: number, { json }: ReceivedRequest): Partial<MemoryCore> {
  const { date, diary: content, essences, plan = [], ...lists } = TALKS[at]!;
  const { promise = [], preference = [], motivation = [], pivotal_memory = [] } = lists;
  const fresh = {
    diary: [{ date, content, essences }] as MemoryCore['diary'],
    promise,
    preference,
    plan: plan.map(([when, what]) => ({ date: when, content: what })),
    motivation,
    pivotal_memory,
  };
  const [, shown] = /## 旧记忆:\n(.*)\n/.exec(json.messages.at(-1).content) ?? [];
  if (!shown) return fresh;
  const old: MemoryCore = JSON.parse(shown);
  const overtaken = TALKS.slice(0, at + 1).flatMap((talk) => talk.overtaken ?? []);
  const holds = (entry: unknown) => !overtaken.some((words) => JSON.stringify(entry).includes(words));
  return {
    diary: [...old.diary, ...fresh.diary],
    promise: [...old.promise, ...promise].filter(holds),
    preference: [...old.preference, ...preference].filter(holds),
    plan: [...old.plan, ...fresh.plan].filter(holds),
    motivation: [...old.motivation, ...motivation],
    pivotal_memory: [...old.pivotal_memory, ...pivotal_memory],
  };
}

/** Asks each question in a conversation of its own. Returns those whose answer isn't in the prompt. */
async function ask(context: BrowserContext, provider: FakeProvider) {
  provider.answer(speaks());
  const page = await openAt(context, new Date(NOTED_UNTIL));
  const missed: unknown[] = [];
  for (const { asked, answer } of [QUESTIONS[0]!, ...QUESTIONS]) {
    await page.locator('#newConversationBtn').dispatchEvent('click');
    await page.locator('#textInput, #initialTextInput').locator('visible=true').click();
    await page.keyboard.insertText(asked);
    const before = provider.requests.length;
    await page.keyboard.press('Enter');
    const prompt = () =>
      provider.requests
        .slice(before)
        .map(({ body }) => /<reference_memory>(.*?)<\/reference_memory>/s.exec(body)?.[1])
        .find(Boolean);
    await until(() => Boolean(prompt()));
    if (!prompt()!.includes(answer)) missed.push({ asked, answer, prompt: prompt()!.replaceAll('\\n', '\n') });
  }
  await page.close();
  return missed.slice(0);
}
