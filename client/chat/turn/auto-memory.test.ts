/*
 * Checks at which message counts summariseWhenDue requests a summary, when it holds back and how
 * failed tries are repeated. roundsNoted plays a growing conversation against a fake memory
 * service on a fake clock, while the summarisedTo table makes one call per case. Calls through
 * roundsNoted share the conversation id c, and with it the count that the module keeps between
 * calls.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { provideMemory } from '../../../test/services.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { summariseWhenDue } from './auto-memory.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Runs `summariseWhenDue` after each of these numbers of messages. Returns the numbers at which a summary was
 * requested.
 */
async function roundsNoted(rounds: readonly number[], answer: (round: number) => Promise<{ ok: boolean }>) {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const noted: number[] = [];
  for (const round of rounds) {
    provideMemory({
      requestMemorySummary() {
        noted.push(round);
        return answer(round);
      },
    });
    // Not awaited: the call pauses for 800 ms on the fake clock, which only the next line moves
    // on. The closing message has the role ai and adds no round.
    void summariseWhenDue({ id: 'c', messages: [...said(round), { ...said(1)[0]!, id: 'reply', role: 'ai' }] });
    await vi.advanceTimersByTimeAsync(800);
  }
  return noted;
}

const upTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1);

test.each([
  [true, 0, [15, 30]],
  [true, 2, [3, 6, 9, 12, 15, 18, 21, 24, 27, 30]],
  [true, 20, [20]],
  [false, 3, []],
])('the conversation is summarised: %s, every %i rounds', async (autoMemory, memoryEvery, expected) => {
  state.settings = { ...freshSettings(), autoMemory, memoryEvery };
  expect(await roundsNoted(upTo(30), async () => ({ ok: true }))).toEqual(expected);
});

test('a summary that failed is tried again with the next replies, but not for ever', async () => {
  state.settings = { ...freshSettings(), autoMemory: true, memoryEvery: 10 };
  // Even rounds resolve with ok false and odd ones reject, so both kinds of failure use up tries.
  // After the third, at 12, the start moves to 12 - 12 % 10 = 10, and the next summary is due at
  // 20.
  const failsBefore = (last: number) => async (round: number) => {
    if (round % 2) throw new Error('busy');
    return { ok: round >= last };
  };
  expect(await roundsNoted(upTo(19), failsBefore(12))).toEqual([10, 11, 12]);
  expect(await roundsNoted(upTo(25), failsBefore(99))).toEqual([10, 11, 12, 20, 21, 22]);
});

test('two messages before a reply skip no summary', async () => {
  state.settings = { ...freshSettings(), autoMemory: true, memoryEvery: 10 };
  // The calls at 8 and 9 leave a count that starts from 0, so at 11 there are 11 rounds. Without
  // it, 10 would pass for summarised and one round would be left.
  expect(await roundsNoted([8, 9, 11, 12], async () => ({ ok: true }))).toEqual([11]);
});

const said = (count: number): ChatMessage[] =>
  upTo(count).map((round) => ({ id: `m${round}`, role: 'user', text: '', timestamp: '' }));

// Each name is also the conversation id, so no count carries over. At every 15, m29 leaves 44 - 29
// = 15 rounds, which is due; without summarisedTo, 31 rounds count from 30, but 30 rounds from 15.
test.each<[string, rounds: number, summarisedTo: string | undefined, isDue: boolean]>([
  ['another device has just summarised it', 31, 'm30', false],
  ['the user asked for it in between', 30, 'm29', false],
  ['that was long enough ago', 44, 'm29', true],
  ['summaries were off for a while', 52, 'm20', true],
  ['an older version has summarised it', 31, undefined, false],
  ['an older version was about to', 30, undefined, true],
  ['the message is gone up to which it was read', 31, 'gone', false],
  ['an older version has left it long', 200, undefined, true],
])('the conversation itself tells whether it is to be summarised: %s', async (name, rounds, summarisedTo, isDue) => {
  state.settings = { ...freshSettings(), autoMemory: true, memoryEvery: 15 };
  const requestMemorySummary = vi.fn(async () => ({ ok: true }));
  provideMemory({ requestMemorySummary });
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  void summariseWhenDue({ id: name, messages: said(rounds), summarisedTo });
  await vi.advanceTimersByTimeAsync(800);
  expect(requestMemorySummary).toHaveBeenCalledTimes(isDue ? 1 : 0);
});

test('a summary that another device is making is left to it, and made here if that one fails', async () => {
  state.settings = { ...freshSettings(), autoMemory: true, memoryEvery: 10 };
  // Four refusals exceed the three tries allowed, yet round 14 gets its summary: a taken claim
  // returns before a try is counted.
  const answers = [true, true, true, true, false].map((isTaken) => Response.json({ ok: true, isTaken }));
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => answers.shift()),
  );
  expect(await roundsNoted(upTo(14), async () => ({ ok: true }))).toEqual([14]);
  vi.unstubAllGlobals();
});
