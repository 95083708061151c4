/*
 * Plays random lives of the app against a fake server, phone and clock, and gathers each part that
 * a later page shows otherwise than it was saved. Within a life, a page opens, is compared with
 * what was noted before, changes talks at random, is noted again and then killed. The last page
 * stays open until it and the server must agree. The choices hang on the seed, so a failing life
 * can be played again.
 */
import { expect, test, vi } from 'vitest';
import { isRecord } from '../../../common/json.ts';
import { partAbove, partKey } from '../../../common/parts.ts';
import { randomFrom } from '../../../test/random.ts';
import { fakeServer, moveTimeByHand, openPage, openPageNow, phone, type Page } from '../../../test/store-pages.ts';

/** `SEED=<number>` repeats a single life, `LIVES=3000` looks for rare losses. */
const FIRST = Number(process.env.SEED ?? 1);
/**
 * With SEED=7 alone a single life is played; with LIVES=3 as well, the seeds are 7, 8 and 9.
 */
const LIVES = Number(process.env.LIVES ?? (process.env.SEED ? 1 : 100));
const STARTS = 5;

moveTimeByHand();

const TALKS = 'ostrel_open_conversations';

interface Talk {
  id: string;
  messages: { id: string }[];
}

const after = (ms: number) => new Promise<string>((up) => setTimeout(up, ms, 'http://127.0.0.1'));

/** Uses and ends the app a few times, with and without its server, and tells what was lost or came back. */
async function live(seed: number): Promise<string[]> {
  const random = randomFrom(seed);
  const chance = (share: number) => random() < share;
  const oneOf = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)]!;

  const fake = fakeServer(chance(0.5) ? { [TALKS]: '[{"id":"first","messages":[]}]' } : { ostrel_theme: 'dark' });
  const { server } = fake;
  const app = phone();
  let page = await openPage(fake, app);
  await vi.advanceTimersByTimeAsync(5000);
  page.kill();

  let count = 0;
  const deleted = new Set<string>();
  /** By part, what the app had saved when it was ended; null for deleted talks. */
  let saved = new Map<string, string | null>();
  const losses: string[] = [];

  // An empty list gives no talk, so one is added. Otherwise 30% of the changes add a talk, 7% (0.7
  // × 0.1) delete one and 63% add a message.
  function change({ parts }: Page) {
    const talks: Talk[] = JSON.parse(parts.read(TALKS) ?? '[]');
    const talk = oneOf(talks);
    if (!talk || chance(0.3)) {
      talks.push({ id: `talk${++count}`, messages: [] });
    } else if (chance(0.1)) {
      deleted.add(partKey(TALKS, talk.id));
      talks.splice(talks.indexOf(talk), 1);
    } else {
      talk.messages.push({ id: `message${++count}` });
    }
    parts.write(TALKS, talks);
  }

  function noteSaved({ parts: { copy, outbox } }: Page) {
    const textOf = (part: string) => copy.parts.get(part) ?? null;
    const isDirty = outbox.dirty();
    const staged = [...app.entries.values()].map((text) => JSON.parse(text).changes).filter(isRecord);
    // A part that isn't dirty, or whose present text lies staged on the phone, counts only if the
    // parts above it do too.
    const isSaved = (part: string): boolean =>
      !part ||
      ((!isDirty(part) || staged.some((changes) => changes[part]?.text === textOf(part))) && isSaved(partAbove(part)));
    // Deleted talks are no longer in the copy, so they are added here and noted as null, which
    // lets a comparison see one come back.
    saved = new Map([...copy.parts.keys(), ...deleted].filter(isSaved).map((part) => [part, textOf(part)]));
  }

  function compare(when: string, { parts }: Page) {
    for (const [part, text] of saved) {
      const shown = parts.copy.parts.get(part) ?? null;
      // A deletion that was on its way may have arrived after the app had ended.
      const isGone = () => !server.data[TALKS]?.includes(`"${part.split('/')[1]}"`);
      if (shown !== text && (shown !== null || !isGone())) losses.push(`${when}: ${part} is ${shown} and not ${text}`);
    }
  }

  for (let start = 1; start <= STARTS; start++) {
    Object.assign(server, { up: true, latency: oneOf([5, 50, 400]) });
    const delay = start === STARTS ? 0 : oneOf([0, 900, 4000, Infinity]);
    // Infinity becomes an empty address at once, which stands for a server that can't be started.
    page = openPageNow(fake, { ...app, ready: delay === Infinity ? Promise.resolve('') : after(delay) });
    void page.fillUp();
    // An address due after 900 ms has come by then, one due after 4000 ms hasn't, so some
    // comparisons see what the phone alone can show.
    await vi.advanceTimersByTimeAsync(2000);
    compare(`start ${start}`, page);
    for (let step = oneOf([0, 3, 8]); step > 0; step--) {
      change(page);
      if (chance(0.15)) page.hide();
      if (chance(0.1)) server.up = !server.up;
      await vi.advanceTimersByTimeAsync(oneOf([1, 30, 300, 1000, 3000]));
    }
    if (chance(0.4)) page.hide();
    noteSaved(page);
    // The phone needs a moment to write.
    await vi.advanceTimersByTimeAsync(2);
    // The last page is not killed: what it saved is compared below, after ten minutes of fake time
    // for the outbox to empty.
    if (start === STARTS) break;
    page.kill();
    await vi.advanceTimersByTimeAsync(1000);
  }

  server.up = true;
  await vi.advanceTimersByTimeAsync(600_000);
  compare('in the end', page);
  const [shown, stored] = [page.store.getItem(TALKS), server.data[TALKS] ?? null];
  if (shown !== stored) losses.push(`the page shows ${shown} and not ${stored}`);
  // Pages that have ended would go on looking for their server.
  vi.clearAllTimers();
  return losses;
}

test('whenever the app ends, the next start shows all that was saved', { timeout: 3_600_000 }, async () => {
  const losses: Record<string, string[]> = {};
  for (let seed = FIRST; seed < FIRST + LIVES; seed++) {
    const lost = await live(seed);
    if (lost.length > 0) losses[`SEED=${seed}`] = lost;
  }
  expect(losses).toEqual({});
});
