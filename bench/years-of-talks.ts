/** All that somebody has who has talked with the persona every day for years, the same each time. */
import type { Browser } from 'playwright-core';
import type { MemoryCore } from '../common/memory.ts';
import { changesToText, partKey, Parts } from '../common/parts.ts';
import type { MemoryCoreWrite } from '../common/protocol/memory.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { CONVERSATIONS_KEY } from '../common/record-lists.ts';
import { openDatabase } from '../server/database.ts';
import { openRows } from '../server/store/rows.ts';
import type { ServerProcess } from '../test/server-process.ts';
import { turnsOf } from './remembering.ts';
import { TALKS } from './talks.ts';

const DAY_MS = 24 * 60 * 60_000;
/** What ten years leave behind. */
const DAYS = 3650;
const MESSAGES = 289_511;
const CONVERSATIONS = 3000;
const PICTURES = 4826;
const MEMORIES = 4000;
/** The messages of the conversation to which the user always comes back. */
const LONGEST = 30_000;

/** What the user has said on the first day, and never again. */
export const ONCE_SAID = { query: '油纸伞', answer: '青石码头' };

const TURNS = TALKS.flatMap(({ said }) => turnsOf(said)) as [user: string, persona: string][];

/** Fills a server. Returns the ids of the longest conversation, and of the first one with its last message. */
export async function fillWithYears(server: ServerProcess, browser: Browser, days: number) {
  const share = (count: number) => Math.max(1, Math.round((count * days) / DAYS));
  const random = randomNumbers();
  const from = Date.now() - days * DAY_MS;
  const idAt = (time: number) =>
    `id_${Math.floor(time).toString(36)}_${random().toString(36).slice(2, 8).padEnd(6, '0')}`;
  const picture = await drawPicture(browser);
  let [said, pictures] = [0, 0];

  function* messages(count: number, start: number, pauseMs: number) {
    for (let at = 0; at < count;) {
      // Each conversation ends with the persona's reply.
      for (const message of turn(random).slice(at - count)) {
        const time = start + at * pauseMs;
        at += 1;
        said += 1;
        const hasPicture = message.role === 'user' && pictures * MESSAGES < said * PICTURES;
        if (hasPicture) pictures += 1;
        const timestamp = new Date(time).toTimeString().slice(0, 8);
        yield { id: idAt(time), timestamp, ...message, ...(hasPicture && { imageDataUrl: picture }) };
      }
    }
  }

  const others = Math.max(1, share(CONVERSATIONS) - 1);
  const lengths = shares(
    share(MESSAGES) - share(LONGEST),
    Array.from({ length: others }, () => 0.1 + random() ** 3),
  );
  const talks = [share(LONGEST), ...lengths].map((length, at) => {
    const start = from + (Math.max(0, at - 1) * days * DAY_MS) / others;
    const end = at === 0 ? Date.now() : start + length * 60_000;
    const title = at === 0 ? '每天的话' : TALKS[at % TALKS.length]!.title;
    const record = { id: idAt(start), title, createdAt: isoOf(start), updatedAt: isoOf(end), messages: [] };
    return { record, length, start, pauseMs: (end - start) / length };
  });

  const core = memories(share(MEMORIES), (at) => {
    const { record, start } = talks[1 + (at % others)]!;
    return { conversationId: record.id, conversationTitle: record.title, timestamp: isoOf(start), date: dayOf(start) };
  });
  const body = JSON.stringify({ core, dropIds: [], client: 'bench' } satisfies MemoryCoreWrite);
  const headers = { 'content-type': 'application/json' };
  await fetch(server.url + ROUTES.memoryCore, { method: 'POST', headers, body });

  // Over the server's routes, ten years would take a minute.
  await server.kill();
  const database = openDatabase(server.dataDir);
  const rows = openRows(database);
  const put = (part: string, value: unknown) => {
    for (const [at, text] of Object.entries(changesToText(new Parts(), part, JSON.stringify(value))))
      rows.put(at, text, '', 1);
  };
  let lastOfFirst = '';
  database.exec('BEGIN');
  put(
    CONVERSATIONS_KEY,
    talks.map(({ record }) => record),
  );
  for (const [at, { record, length, start, pauseMs }] of talks.entries()) {
    const said = [...messages(length, start, pauseMs)];
    if (at === 1) {
      said[0]!.text = `我的${ONCE_SAID.query}落在${ONCE_SAID.answer}的茶馆里了。`;
      lastOfFirst = said.at(-1)!.id;
    }
    put(partKey(partKey(CONVERSATIONS_KEY, record.id), 'messages'), said);
  }
  database.exec('COMMIT');
  database.close();
  await server.start();
  return { longest: talks[0]!.record.id, first: talks[1]!.record.id, lastOfFirst };
}

const isoOf = (time: number) => new Date(time).toISOString();
const dayOf = (time: number) => new Date(time).toLocaleDateString('zh-CN', { dateStyle: 'long' });

/** What the user says, and the persona's reply. Some replies are long, and for some she looks something up before. */
function turn(random: () => number) {
  const some = (most: number, whose: 0 | 1) =>
    Array.from(
      { length: 1 + Math.floor(random() ** 2 * most) },
      () => TURNS[Math.floor(random() * TURNS.length)]![whose],
    );
  const user = { role: 'user', text: some(5, 0).join('') };
  const reply = { role: 'ai', text: some(45, 1).join(random() < 0.1 ? '\n\n- ' : '') };
  if (random() > 0.04) return [user, reply];
  const id = `call_${random().toString(36).slice(2)}`;
  const call = {
    id,
    name: 'web_search',
    args: { query: user.text },
    badArgs: false,
    raw: JSON.stringify({ query: user.text }),
  };
  return [
    user,
    { role: 'ai', text: '', hidden: true, toolCalls: [call] },
    { role: 'tool', text: some(150, 1).join('\n'), hidden: true, toolCallId: id, foreign: true },
    reply,
  ];
}

/** Whole numbers in the ratio of the weights, at least one each, which together make `total`. */
function shares(total: number, weights: readonly number[]): number[] {
  const sum = weights.reduce((one, other) => one + other);
  let [weight, given] = [0, 0];
  return weights.map((each) => {
    weight += each;
    const share = Math.max(1, Math.round((total * weight) / sum) - given);
    given += share;
    return share;
  });
}

/** The diary, and one memory in ten of the other kinds. */
function memories(count: number, placeOf: (at: number) => Omit<MemoryCore['diary'][number], 'content' | 'essences'>) {
  const others = Math.floor(count / 50);
  const texts = (of: string) =>
    Array.from({ length: others }, (_, at) => `${of}${at}：${TURNS[at % TURNS.length]![0]}`);
  return {
    promise: texts('约定'),
    preference: texts('喜好'),
    motivation: texts('目标'),
    pivotal_memory: texts('转变'),
    plan: texts('计划').map((content) => ({ date: '待定', content })),
    diary: Array.from({ length: count - 5 * others }, (_, at) => {
      const { diary, essences } = TALKS[at % TALKS.length]!;
      return { ...placeOf(at), content: `第${at}篇。${diary}`, essences };
    }),
  };
}

/** A picture of some 30 KB, as the page keeps them. */
async function drawPicture(browser: Browser): Promise<string> {
  const page = await browser.newPage();
  const picture = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 480 });
    const context = canvas.getContext('2d')!;
    for (let at = 0; at < 250; at++) {
      context.fillStyle = `hsl(${(at * 47) % 360} 50% 60%)`;
      context.fillRect((at * 97) % 640, (at * 61) % 480, 80, 60);
    }
    return canvas.toDataURL('image/jpeg', 0.8);
  });
  await page.close();
  return picture;
}

/** Numbers from 0 to 1 that look random and are the same each time. */
function randomNumbers(): () => number {
  let state = 1;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
