/*
 * Talks are stored on a server, then summarised one by one through the page, while a fake provider
 * answers as the model and joins the new notes with the memory that the request shows. The
 * resulting memory is read back from the server and searched for known facts. Then the questions
 * are put in new conversations, and the provider's handler catches what the program sends along.
 * The summaries have to come first, since the count of known answers is the yardstick for the
 * questions.
 */
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { emptyMemoryCore, type MemoryCore, TEXT_KINDS } from '../common/memory.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { allStarted, until } from '../test/browser.ts';
import type { FakeProvider, ReceivedRequest } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { serverProcess, type ServerProcess } from '../test/server-process.ts';
import type { Rows } from './measure.ts';
import { CHANGED, QUESTIONS, QUOTES, TALKS } from './talks.ts';

/** The address of a model server with `/embeddings`. Without one, that row is left out. */
const EMBEDDINGS = process.env.OSTREL_BENCH_EMBEDDINGS;

/**
 * Settings that are spread over the common ones, under the words that name the row. An unset
 * `EMBEDDINGS` spreads nothing, so the third entry is then missing. The loop compares the first
 * key literally, and the row for exact words depends on it.
 */
const RECALLS: Readonly<Record<string, object>> = {
  'by words alone': {},
  'by the vectors of a chat model': { defaultEmbeddingProviderId: 'chat:' },
  ...(EMBEDDINGS && {
    'by embeddings': {
      embeddingProviders: [{ id: 'e', baseUrl: EMBEDDINGS, model: 'm' }],
      defaultEmbeddingProviderId: 'e',
    },
  }),
};

/** What the persona still knows after five months, and how much of it comes to her mind when she is asked. */
export async function* measureRemembering(browser: Browser, provider: FakeProvider): Rows {
  const server = await serverProcess();
  const context = await browser.newContext({ baseURL: server.url });
  const history = {
    ostrel_open_conversations: JSON.stringify(
      TALKS.map(({ title, said }, at) => ({ id: `t${at}`, title, messages: messagesOf(`t${at}`, turnsOf(said)) })),
    ),
  };
  await server.write({ ...history, ...settings(provider) });
  // In turn, not at once: each summary is joined with the memory that the talks before it left,
  // and the server has a single current conversation.
  for (const at of TALKS.keys()) await noteDown(context, server, provider, at);

  const memory = JSON.stringify(await memoryOf(server));
  const known = QUESTIONS.filter(({ answer }) => memory.includes(answer)).length;
  yield {
    what: 'facts that changed: left as they were, against all',
    unit: '',
    ours: CHANGED.filter((words) => memory.includes(words)).length,
    yardstick: CHANGED.length,
  };
  for (const [how, binding] of Object.entries(RECALLS)) {
    await server.write({ ...history, ...settings(provider, binding) });
    // Months count from zero: this is 20 August 2026, at eight in the evening.
    const page = await openAt(context, new Date(2026, 7, 20, 20));
    // The first turn also brings the index up to date.
    await promptOf(page, provider, '在吗？');
    let found = 0;
    for (const { asked, answer } of QUESTIONS) if ((await promptOf(page, provider, asked)).includes(answer)) found += 1;
    yield {
      what: `30 questions: answered ${how}, against those that the memory answers`,
      unit: '',
      ours: found,
      yardstick: known,
    };
    if (how === 'by words alone') {
      let quoted = 0;
      for (const { said, ...search } of QUOTES) if ((await lookUp(page, provider, search)).includes(said)) quoted += 1;
      yield {
        what: 'exact words: found, against those looked for',
        unit: '',
        ours: quoted,
        yardstick: QUOTES.length,
      };
    }
    await page.close();
  }
  await context.close();
  await server.end();
}

export const settings = (provider: FakeProvider, more = {}) => ({
  ostrel_open_current_conv: '',
  ostrel_open_settings: JSON.stringify({
    announcementAgreed: true,
    chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
    ...more,
  }),
});

export const turnsOf = (said: string) =>
  said
    .trim()
    .split('\n')
    .map((line) => line.split('｜'));

/**
 * Roles go by position after flattening: two lines of two parts give `t0_0` user, `t0_1` ai,
 * `t0_2` user, `t0_3` ai. A line with an odd number of parts would swap the roles of what follows
 * it.
 */
export const messagesOf = (id: string, turns: readonly string[][]) =>
  turns.flat().map((text, at) => ({ id: `${id}_${at}`, role: at % 2 ? 'ai' : 'user', text, timestamp: '20:15:00' }));

export async function memoryOf(server: ServerProcess): Promise<MemoryCore> {
  return (await (await fetch(`${server.url}${ROUTES.memoryCore}`)).json()).core;
}

/** Has a conversation summarised on its evening, as the user would. */
async function noteDown(context: BrowserContext, server: ServerProcess, provider: FakeProvider, at: number) {
  await server.write({ ostrel_open_current_conv: `t${at}` });
  const page = await openAt(context, eveningOf(at));
  await summarise(page, server, provider, at);
  await page.close();
}

/** Has the open conversation summarised, which is the talk `at`. */
export async function summarise(page: Page, server: ServerProcess, provider: FakeProvider, at: number) {
  const { diary } = TALKS[at]!;
  provider.answer(speaks({ text: (request) => JSON.stringify(notes(at, request)) }));
  await page.locator('#headerMemoryBtn').click();
  // The summary counts as done when the diary text of this talk is in the server's memory. Until
  // then the page has to stay open.
  await until(async () => (await memoryOf(server)).diary.some(({ content }) => content === diary));
}

/**
 * Takes the numbers of the date as year, month and day, whatever stands between them: 2026-03-05
 * gives 5 March at 22:00, as months count from zero.
 */
export function eveningOf(at: number): Date {
  const [year, month, day] = TALKS[at]!.date.match(/\d+/g)!.map(Number);
  return new Date(year!, month! - 1, day, 22);
}

export async function openAt(context: BrowserContext, time: Date): Promise<Page> {
  const page = await context.newPage();
  // The clock has to be set before the page loads, or its scripts would start with the real time.
  await page.clock.install({ time });
  await page.goto('/');
  await allStarted(page);
  return page;
}

/** The answers of a competent model: first the notes of the conversation, then all that holds, old and new. */
function notes(at: number, request: ReceivedRequest): MemoryCore {
  const { date, diary: content, essences, plan = [], promise, preference, motivation, pivotal_memory } = TALKS[at]!;
  const fresh = {
    ...emptyMemoryCore(),
    diary: [{ date, content, essences }] as MemoryCore['diary'],
    plan: plan.map(([when, what]) => ({ date: when, content: what })),
    ...(promise && { promise }),
    ...(preference && { preference }),
    ...(motivation && { motivation }),
    ...(pivotal_memory && { pivotal_memory }),
  };
  // Words of outdated facts, from this talk and those before it: at talk 2, `slice(0, 3)` covers
  // talks 0 to 2. In joining, a plan or text entry that contains such words is dropped.
  const changed = TALKS.slice(0, at + 1).flatMap((talk) => talk.changes ?? []);
  return joined(request, fresh, (entry) => !changed.some((words) => entry.includes(words)));
}

/** The memory that a request asks to join with `fresh`, and that itself; for any other request, only `fresh`. */
export function joined({ json }: ReceivedRequest, fresh: MemoryCore, holds = (_entry: string) => true): MemoryCore {
  // The dot stops at a line break, so the old memory has to be JSON on a single line below this
  // heading. Without a match, `shown` is undefined.
  const [, shown] = /## 旧记忆:\n(.*)\n/.exec(json.messages.at(-1).content) ?? [];
  if (!shown) return fresh;
  const old: MemoryCore = JSON.parse(shown);
  const all = {
    ...fresh,
    diary: [...old.diary, ...fresh.diary],
    plan: [...old.plan, ...fresh.plan].filter(({ content }) => holds(content)),
  };
  // Old entries come before new ones, and `holds` sifts both. The diary above is joined without
  // sifting, so past days stay as they were told.
  for (const kind of TEXT_KINDS) all[kind] = [...old[kind], ...fresh[kind]].filter(holds);
  return all;
}

/** Says something in a new conversation. */
async function say(page: Page, words: string) {
  await page.locator('#newConversationBtn').dispatchEvent('click');
  await write(page, words);
}

/** Writes a message. Returns the time at which Enter was pressed. */
export async function write(page: Page, words: string): Promise<number> {
  await page.locator('#textInput, #initialTextInput').locator('visible=true').click();
  await page.keyboard.insertText(words);
  // Taken before the key press, so that the time the page needs to handle the key counts too.
  const pressedAt = Date.now();
  await page.keyboard.press('Enter');
  return pressedAt;
}

/** What she remembers when the user says this in a new conversation. */
async function promptOf(page: Page, provider: FakeProvider, words: string): Promise<string> {
  // The handler has to stand before the message is sent. The first request with these words
  // settles the promise, and later ones change nothing. If it has no such block, the result is an
  // empty text.
  const memory = new Promise<string>((remembered) => {
    provider.answer((request, response) => {
      const [, block = ''] = /<reference_memory>(.*?)<\/reference_memory>/s.exec(request.body) ?? [];
      if (request.json.messages && request.body.includes(words)) remembered(block);
      return speaks()(request, response);
    });
  });
  await say(page, words);
  return memory;
}

/** What the model gets when it looks up what was said. */
async function lookUp(page: Page, provider: FakeProvider, search: { query: string }): Promise<string> {
  const words = `说到${search.query}的时候，我的原话是什么？`;
  const call = speaks({ text: '', toolCalls: [{ name: 'recall_search', arguments: JSON.stringify(search) }] });
  const found = new Promise<string>((looked) => {
    provider.answer((request, response) => {
      const { messages, tools } = request.json;
      // The turn takes two requests: the first has no tool result yet and gets the call; the
      // second brings the result, which settles the promise, and gets a plain reply.
      const result = messages.findLast(({ role }: { role: string }) => role === 'tool');
      const isAsked = tools && request.body.includes(words);
      if (isAsked && result) looked(result.content);
      return (isAsked && !result ? call : speaks())(request, response);
    });
  });
  await say(page, words);
  return found;
}
