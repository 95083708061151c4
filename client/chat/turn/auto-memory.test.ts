import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { provideMemory } from '../../../test/services.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';
import { summariseWhenDue } from './deliver.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [true, 0, [15, 30]],
  [true, 2, [3, 6, 9, 12, 15, 18, 21, 24, 27, 30]],
  [true, 20, [20]],
  [false, 3, []],
])('notes are taken: %s, every %i rounds', async (autoMemory, memoryEvery, expected) => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  Object.assign(state.settings, { autoMemory, memoryEvery });
  const noted: number[] = [];
  for (let round = 1; round <= 30; round += 1) {
    provideMemory({ requestMemorySummary: async () => void noted.push(round) });
    const messages = (['user', 'ai'] as const).flatMap((role) =>
      Array<ChatMessage>(round).fill({ id: '', role, text: '', timestamp: '' }),
    );
    summariseWhenDue({ id: 'c', messages });
    await vi.advanceTimersByTimeAsync(800);
  }
  expect(noted).toEqual(expected);
});
