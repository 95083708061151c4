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
    const messages = (['user', 'ai'] as const).flatMap((role) =>
      Array<ChatMessage>(round).fill({ id: '', role, text: '', timestamp: '' }),
    );
    void summariseWhenDue({ id: 'c', messages });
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
  const failsBefore = (last: number) => async (round: number) => {
    if (round % 2) throw new Error('busy');
    return { ok: round >= last };
  };
  expect(await roundsNoted(upTo(19), failsBefore(12))).toEqual([10, 11, 12]);
  expect(await roundsNoted(upTo(25), failsBefore(99))).toEqual([10, 11, 12, 20, 21, 22]);
});

test('two messages before a reply skip no summary', async () => {
  state.settings = { ...freshSettings(), autoMemory: true, memoryEvery: 10 };
  expect(await roundsNoted([8, 9, 11, 12], async () => ({ ok: true }))).toEqual([11]);
});
