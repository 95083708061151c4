/*
 * Checks with fake timers how long a scrolled element keeps its class.
 */
import { expect, test, vi } from 'vitest';
import { fadeScrollBars } from './scroll-bars.ts';

test('a scroll bar shows until the last scroll step is over', () => {
  vi.useFakeTimers();
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  const list = document.getElementById('folderList')!;
  const steps = (...waits: number[]) =>
    waits.map((ms) => {
      list.dispatchEvent(new Event('scroll'));
      vi.advanceTimersByTime(ms);
      return list.classList.contains('is-scrolling');
    });
  fadeScrollBars();
  // The second scroll comes after 600 ms and starts the 700 ms again, so the class is still there
  // at 1200 ms. Only the third wait lasts long enough.
  expect(steps(600, 600, 700)).toEqual([true, true, false]);
  document.dispatchEvent(new Event('scroll'));
  expect(document.scrollingElement!.classList.contains('is-scrolling')).toBe(true);
  vi.useRealTimers();
});
