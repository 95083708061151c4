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

test.each([
  [true, 0, [15, 30]],
  [true, 2, [3, 6, 9, 12, 15, 18, 21, 24, 27, 30]],
  [true, 20, [20]],
  [false, 3, []],
])('the conversation is summarised: %s, every %i rounds', async (autoMemory, memoryEvery, expected) => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  state.settings = { ...freshSettings(), autoMemory, memoryEvery };
  const noted: number[] = [];
  for (let round = 1; round <= 30; round += 1) {
    provideMemory({ requestMemorySummary: async () => void noted.push(round) });
    const messages = (['user', 'ai'] as const).flatMap((role) =>
      Array<ChatMessage>(round).fill({ id: '', role, text: '', timestamp: '' }),
    );
    void summariseWhenDue({ id: 'c', messages });
    await vi.advanceTimersByTimeAsync(800);
  }
  expect(noted).toEqual(expected);
});
