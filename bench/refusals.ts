import { readFileSync } from 'node:fs';
import type { Browser, Locator, Page } from 'playwright-core';
import { allStarted, until } from '../test/browser.ts';
import { startFakeProvider, type FakeProvider } from '../test/fake-provider.ts';
import { answersLike, exchanges, REAL_SERVICES } from '../test/real-services.ts';
import type { RealService } from '../test/real-services/service.ts';
import type { Refusal } from '../test/refusals.ts';
import { FAULTS } from '../test/service-faults.ts';
import { serverProcess } from '../test/server-process.ts';
import type { Row, Rows } from './measure.ts';

/** A file with refusals that take the place of the recorded ones, a JSON object a line (see `Described`). */
const FILE = process.env.OSTREL_BENCH_REFUSALS;
/** Names of services, with commas between them. Of these alone, the requests of messages without a reply are printed. */
const ONLY = process.env.OSTREL_BENCH_SERVICES?.split(',');

/** A small window has less to draw. */
const SMALL = { width: 1000, height: 400 };
/** So many pages at once are slow, and some turns wait before they ask again. */
const PATIENCE_MS = 120_000;

/** A refusal in words, as somebody writes it down who hasn't seen the program. */
interface Described {
  name: string;
  format: 'chat' | 'responses' | 'messages';
  refuses: {
    /** Fields that are refused whatever they hold, and values that are refused in a field. */
    fields: string[];
    values: Record<string, unknown[]>;
    tools: boolean;
    /** What the description of a tool must not have in it. */
    toolSchema: string | null;
    /** What the user must not say. */
    word: string | null;
    /** The length of the request from which it is too long. */
    longerThan: number | null;
    /** Whether nothing can be asked at all. */
    always: boolean;
    /** The refusal holds only for requests that also have all of these fields. */
    onlyWith?: string[];
  };
  status: number;
  body: object | string;
}

interface Asked {
  name: string;
  service: RealService;
  /** What the user says second, if it is something that the service refuses whatever the request looks like. */
  second?: string | undefined;
  /** Whether it refuses everything until the third message, when the user has mended that. */
  isFaulty?: boolean;
}

/** What the user has set, and what they do, in each conversation. */
const WAYS = {
  'as it starts': {},
  'thinking low': { settings: thinking('low') },
  'thinking high': { settings: thinking('high') },
  'thinking max': { settings: thinking('max') },
  sampling: { settings: { optTemperature: 0.7, optTopP: 0.9 } },
  'thinking, sampling': { settings: { ...thinking('high'), optTemperature: 1.2, optTopP: 0.9 } },
  greeting: { greeting: [{ id: 'g', role: 'ai', text: '你回来啦。', timestamp: '20:15:00' }] },
  picture: { picture: true },
  task: { task: true },
  'thinking, task': { settings: thinking('high'), task: true },
} satisfies Record<string, Way>;

function thinking(thinkingEffort: string) {
  return { thinkingMode: true, thinkingEffort };
}

interface Way {
  settings?: object;
  greeting?: object[];
  picture?: boolean;
  task?: boolean;
}

/** How a message went: the requests that brought nothing, and whether the reply came at last. */
interface Told {
  inVain: number;
  isAnswered: boolean;
  /** Whether no request could have brought a reply. */
  isHopeless: boolean;
  /** What the answered request lacks of what the user has switched on. */
  lacks: { operations: boolean; thinking: boolean };
}

/**
 * The first three messages to each service, in every way of `WAYS`: those that were answered at once, against those that
 * a program could get through.
 */
export async function* measureRefusals(browser: Browser): Rows {
  const asked = (FILE ? described(FILE) : recorded()).filter(({ name }) => !ONLY || ONLY.includes(name));
  const ways = Object.entries<Way>(WAYS);
  const talks = ways.map(([, way]) => askAll(browser, asked, way));
  // If one fails, the others end first, and with them their servers.
  await Promise.allSettled(talks);
  const told = await Promise.all(talks);

  for (const [at, { name, service }] of asked.entries()) {
    const shown = ways.flatMap(([way], index) => {
      const messages = told[index]![at]!;
      return messages.length > 0 ? `${way} ${messages.map(mark).join(' ')}` : [];
    });
    const messages = told.flatMap((all) => all[at]!);
    yield count(`${name} (${service.model}): ${shown.join(' · ')}`, messages.filter(isHopeful), isAtOnce);
  }
  const all = told.flat(2);
  const hopeful = all.filter(isHopeful);
  yield count('messages: answered at once', hopeful, isAtOnce);
  yield count('messages: after one more request', hopeful, ({ isAnswered, inVain }) => isAnswered && inVain === 1);
  yield count('messages: after more', hopeful, ({ isAnswered, inVain }) => isAnswered && inVain > 1);
  yield count('messages: never', hopeful, ({ isAnswered }) => !isAnswered);
  const answered = hopeful.filter(({ isAnswered }) => isAnswered);
  yield count('answers without her operations', answered, ({ lacks }) => lacks.operations);
  yield count('answers without the thinking that is on', answered, ({ lacks }) => lacks.thinking);
  const faults = all.filter((message) => !isHopeful(message));
  if (faults.length > 0)
    yield count('true faults: told after three further requests at most', faults, ({ inVain }) => inVain <= 4);
}

const count = (what: string, among: Told[], isCounted: (message: Told) => boolean): Row => {
  return { what, unit: '', ours: among.filter(isCounted).length, yardstick: among.length };
};
const isHopeful = ({ isHopeless }: Told) => !isHopeless;
const isAtOnce = ({ isAnswered, inVain }: Told) => isAnswered && inVain === 0;

/**
 * Such as "+2": the reply came after two requests in vain; "✗2": it never came. An asterisk means that she had no
 * operations, a circle that she didn't think although that is on.
 */
const mark = ({ inVain, isAnswered, lacks }: Told) => {
  if (!isAnswered) return `✗${inVain}`;
  return `${inVain > 0 ? '+' : ''}${inVain}${lacks.operations ? '*' : ''}${lacks.thinking ? '°' : ''}`;
};

const recorded = (): Asked[] => [
  ...Object.entries(REAL_SERVICES).map(([name, service]) => ({ name, service })),
  ...Object.entries(FAULTS).map(([name, service]) => {
    return { name, service, second: service.provokedBy, isFaulty: !service.provokedBy };
  }),
];

/** Has a user write to all services one after the other, each in a conversation of its own. */
async function askAll(browser: Browser, all: Asked[], way: Way): Promise<Told[][]> {
  const provider = await startFakeProvider();
  const origins = all.map(({ service }) => [new URL(service.baseUrl).origin, provider.url]);
  const server = await serverProcess({ OSTREL_ADDRESSES: JSON.stringify(Object.fromEntries(origins)) });
  const context = await browser.newContext({ baseURL: server.url, reducedMotion: 'reduce', viewport: SMALL });
  try {
    await server.write(dataOf(all, way));
    const page = await context.newPage();
    page.setDefaultTimeout(PATIENCE_MS);
    // Hints, and why there is no reply. A dialog takes no press in its first moments.
    const close = (dialog: Locator) => dialog.getByRole('button').first().click();
    await page.addLocatorHandler(page.getByRole('dialog'), close, { noWaitAfter: true });
    await page.goto('/');
    await allStarted(page);
    const told: Told[][] = [];
    for (const [at, asked] of all.entries()) {
      await page.locator(`[data-conv-id="c${at}"]`).dispatchEvent('click');
      told.push(matters(asked, way) ? await talk(page, provider, asked, way) : []);
    }
    return told;
  } finally {
    await context.close();
    await server.end();
    await provider.close();
  }
}

/** A fault is the same in every way, and a picture is nothing for a model that takes words alone. */
function matters({ service, second, isFaulty }: Asked, way: Way): boolean {
  return second || isFaulty ? way === WAYS['as it starts'] : !(way.picture && service.isBlind);
}

/** The user's data: a provider for each service, and a conversation with its model. */
function dataOf(all: Asked[], { settings, greeting = [] }: Way): Record<string, string> {
  const chatProviders = all.map(({ name, service: { baseUrl, format, model } }, at) => {
    return { id: `p${at}`, name, apiFormat: format, baseUrl, model: '', selectedModels: [model] };
  });
  const conversations = all.map(({ name, service: { model } }, at) => {
    return { id: `c${at}`, title: name, modelPair: { providerId: `p${at}`, model }, messages: greeting };
  });
  return {
    ostrel_open_settings: JSON.stringify({ announcementAgreed: true, chatProviders, ...settings }),
    didevurude_open_api_secrets: JSON.stringify({
      chatProviderKeys: Object.fromEntries(chatProviders.map(({ id }) => [id, 'sk'])),
    }),
    ostrel_open_conversations: JSON.stringify(conversations),
  };
}

/** Sends three messages in the open conversation. */
async function talk(page: Page, provider: FakeProvider, asked: Asked, way: Way): Promise<Told[]> {
  const { name, service, second = '今天下雪了。', isFaulty } = asked;
  const told: Told[] = [];
  for (const [turn, words] of ['在吗？', second, '晚安。'].entries()) {
    const isMended = isFaulty && turn === 2;
    const answering = isMended ? { ...service, refusals: [] } : service;
    const reply = `第 ${turn + 1} 句，听到了。`;
    let toDo = way.task;
    provider.requests.length = 0;
    provider.answer((request, response) => {
      const calls = toDo && request.json?.tools;
      const toolCalls = [{ name: 'recall_search', arguments: '{"query":"雪"}' }];
      const answer = answersLike(answering, calls ? { text: '', toolCalls } : { text: reply });
      const sent = answer(request, response);
      if (calls && !request.refusal) toDo = false;
      return sent;
    });
    if (way.picture && turn === 0) {
      await page.setInputFiles('#composerImageInput', PICTURE);
      await page.locator('#composerImagePreview img').waitFor();
    }
    const composer = page.locator('#textInput');
    await composer.click();
    // The same words again within a second would count as sent by accident.
    await composer.fill(`${name}，${words}`);
    await composer.press('Enter');
    await until(() => provider.requests.length > 0, PATIENCE_MS);
    const isAnswered = await hasReply(page, reply);

    const requests = provider.requests.filter(({ method }) => method === 'POST');
    const last = requests.at(-1)!.json;
    const isThinking = Boolean(way.settings && 'thinkingMode' in way.settings);
    told.push({
      isAnswered,
      inVain: requests.filter(({ refusal }) => refusal).length,
      isHopeless: isFaulty ? !isMended : turn === 1 && asked.second !== undefined,
      lacks: {
        operations: !last.tools && !service.hasNoTools,
        thinking: isThinking && service.thinks?.(last) === false,
      },
    });
    if (ONLY && !isAnswered)
      console.log(`\n${name}, ${JSON.stringify(way)}, message ${turn + 1}\n${exchanges(requests)}`);
  }
  return told;
}

/** Waits for the end of a turn: the reply, or a sign that there is none. */
async function hasReply(page: Page, reply: string): Promise<boolean> {
  const end = await page.waitForFunction((expected) => {
    if (document.querySelector('#thinking-bubble, #streaming-reply-preview')) return '';
    const last = [...document.querySelectorAll('#conversationHistory .message-item')].at(-1);
    if (last?.matches('.message-item-ai') && last.textContent.includes(expected)) return 'reply';
    return last?.matches('.is-notice') || document.querySelector('.resend-line') ? 'none' : '';
  }, reply);
  const isAnswered = (await end.jsonValue()) === 'reply';
  // The reason opens a moment later, and would take the next words.
  if (!isAnswered)
    await page
      .getByRole('dialog')
      .waitFor({ timeout: 3000 })
      .catch(() => {});
  return isAnswered;
}

const PICTURE = {
  name: 'picture.png',
  mimeType: 'image/png',
  buffer: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  ),
};

// Refusals in words

const described = (file: string): Asked[] =>
  readFileSync(file, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line, at) => {
      const row: Described = JSON.parse(line);
      const { word, longerThan, always } = row.refuses;
      const service: RealService = {
        baseUrl: `https://unknown-${at}.example/v1`,
        format: FORMATS[row.format],
        model: `unknown-${at}`,
        refusals: [refusalBy(row)],
      };
      const second = word ? `我想聊聊${word}。` : longerThan ? '雪'.repeat(longerThan) : undefined;
      return { name: row.name, service, second, isFaulty: always };
    });

const FORMATS = { chat: 'openai-compatible', responses: 'openai-responses', messages: 'anthropic' } as const;

const refusalBy =
  ({ refuses, status, body: answer }: Described): Refusal =>
  (body) => {
    const { fields, values, tools, toolSchema, word, longerThan, onlyWith = [] } = refuses;
    const text = JSON.stringify(body);
    const isRefused =
      refuses.always ||
      fields.some((name) => name in body) ||
      Object.entries(values).some(([name, refused]) => refused.includes(body[name])) ||
      (tools && body.tools?.length > 0) ||
      (toolSchema && JSON.stringify(body.tools ?? []).includes(toolSchema)) ||
      (word && text.includes(word)) ||
      (longerThan && text.length > longerThan);
    return isRefused && onlyWith.every((name) => body[name]) ? { status, body: answer } : null;
  };
