/*
 * Has the app summarise the same conversations in two runs, each on a server of its own, and
 * counts what the memory still holds at the end. For each conversation the fake provider works out
 * the right answer from the request and `fresh`; in the erring run every third reply is spoilt by
 * one of `ERRORS`. Since each summary builds on what was remembered before, a bad answer can also
 * cost facts of earlier conversations. A conversation scores up to two points: its fact, and its
 * event in the diary.
 */
import type { Browser } from 'playwright-core';
import { type DiaryEntry, emptyMemoryCore, type MemoryCore, TEXT_KINDS } from '../common/memory.ts';
import { allStarted } from '../test/browser.ts';
import type { FakeProvider, ReceivedRequest } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { serverProcess } from '../test/server-process.ts';
import type { Rows } from './measure.ts';
import { joined, memoryOf, messagesOf, settings, turnsOf } from './remembering.ts';
import { TALKS } from './talks.ts';

/** The mistakes that models make, each changing the right answer. `fresh` is what the conversation has brought. */
const ERRORS: readonly ((answer: MemoryCore, fresh: MemoryCore) => unknown)[] = [
  (answer) => JSON.stringify(answer).slice(0, JSON.stringify(answer).length / 2),
  () => emptyMemoryCore(),
  (_, fresh) => fresh,
  (answer) => ({ ...answer, promise: '无', preference: answer.preference.join('；'), plan: {}, motivation: null }),
  () => ({ diary: [{ date: '2026年8月11日', content: '内容', essences: ['关键词1'] }], preference: ['用户偏好'] }),
  () => '抱歉，我无法处理这段对话。',
  () => ({}),
  (answer) => ({ ...answer, diary: answer.diary.map((entry) => ({ ...entry, conversationId: 'c0' })) }),
  (answer) => ({ ...answer, preference: [1, null, { text: '…' }], pivotal_memory: [[]] }),
  (answer) => ({ ...answer, diary: answer.diary.slice(0, 1), preference: answer.preference.slice(0, 2) }),
];

/** A hundred conversations, each of which leaves an entry of a list and one of the diary. */
const PIECES = TALKS.flatMap(({ said }) => [0, 3, 6, 9, 12].map((at) => turnsOf(said).slice(at, at + 3))).map(
  (turns, at) => {
    // The longest of the user's sentences becomes the fact and the second longest the event. A
    // talk therefore needs at least 14 turns: the last slice starts at 12, and with a single turn
    // there would be no event.
    const [fact, event] = turns.map(([words]) => words!).toSorted((one, other) => other.length - one.length);
    return { id: `c${at}`, title: `第${at}次`, messages: messagesOf(`c${at}`, turns), fact: fact!, event: event! };
  },
);

/** What is left after a hundred summaries by a model that errs, against one that doesn't. */
export async function* measureWrongAnswers(browser: Browser, provider: FakeProvider): Rows {
  // One run after the other, as both set the answer of the same provider.
  const [ours, yardstick] = [await factsLeft(browser, provider, true), await factsLeft(browser, provider, false)];
  const what = '100 summaries, a third of the answers wrong: facts left of 200, against none wrong';
  yield { what, unit: '', ours, yardstick };
}

async function factsLeft(browser: Browser, provider: FakeProvider, errs: boolean): Promise<number> {
  const server = await serverProcess();
  const conversations = PIECES.map(({ id, title, messages }) => ({ id, title, messages }));
  await server.write({ ...settings(provider), ostrel_open_conversations: JSON.stringify(conversations) });
  const context = await browser.newContext({ baseURL: server.url });
  const page = await context.newPage();
  await page.goto('/');
  await allStarted(page);
  // Counts over the whole run, not per conversation, so a repeated request for the same
  // conversation moves it on too.
  let replies = 0;
  for (const [at, { id, fact, event }] of PIECES.entries()) {
    const diary = [{ date: '', content: event, essences: [] as string[] }] as DiaryEntry[];
    // The facts go round the text kinds by position, so that each kind is put to the test. The
    // computed key comes last to replace the empty list of `emptyMemoryCore`.
    const fresh = { ...emptyMemoryCore(), diary, [TEXT_KINDS[at % TEXT_KINDS.length]!]: [fact] };
    const answer = (request: ReceivedRequest) => {
      replies += 1;
      const right = joined(request, fresh);
      // Replies 1 and 2 are right, reply 3 takes `ERRORS[1]`, reply 6 `ERRORS[2]`, and reply 30
      // comes round to `ERRORS[0]`, since there are ten.
      const error = errs && replies % 3 === 0 && ERRORS[(replies / 3) % ERRORS.length];
      const given = error ? error(right, fresh) : right;
      // Strings go out as they are, so the cut JSON and the apology reach the app without being
      // quoted.
      return typeof given === 'string' ? given : JSON.stringify(given);
    };
    // Set before the clicks, because the answer closes over this conversation's `fresh`.
    provider.answer(speaks({ text: answer }));
    // Dispatched rather than clicked, so the entry needn't be visible or scrolled into view in the
    // long list.
    await page.locator(`[data-conv-id="${id}"]`).dispatchEvent('click');
    await page.locator('#headerMemoryBtn').click();
    const outcome = page.getByRole('dialog');
    await outcome.waitFor();
    await outcome.getByRole('button').last().click();
    // The next round waits for a dialog too and must not find this one still open.
    await outcome.waitFor({ state: 'hidden' });
  }
  const memory = await memoryOf(server);
  await context.close();
  await server.end();
  const texts = new Set(TEXT_KINDS.flatMap((kind) => memory[kind]));
  const isTold = ({ id, event }: (typeof PIECES)[number]) =>
    memory.diary.some(({ conversationId, content }) => conversationId === id && content.includes(event));
  // A fact counts only when it stands word for word as an item of some text kind. An event may be
  // part of a longer entry, but that entry must carry the id of its own conversation.
  return PIECES.filter(({ fact }) => texts.has(fact)).length + PIECES.filter(isTold).length;
}
