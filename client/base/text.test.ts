/*
 * Checks that dates come out as the user's language writes them, and that recent times are
 * shortened relative to a given present.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { monthAndDay, timeOrDay } from './text.ts';

// Otherwise a faked language or formatter would leak into the next case.
afterEach(() => void vi.restoreAllMocks());

test.each(['zh-CN', 'zh', 'en-US', 'de'])('month and day stand as %s writes them', (language) => {
  // Taken before the spy is set, or the mock would call itself.
  const { DateTimeFormat } = Intl;
  vi.spyOn(navigator, 'language', 'get').mockReturnValue(language);
  vi.spyOn(Intl, 'DateTimeFormat').mockImplementation(function (_, format) {
    return new DateTimeFormat(language, format);
  } as typeof DateTimeFormat);
  const time = '2025-03-07T12:00:00';
  const written = new DateTimeFormat(language, { month: '2-digit', day: '2-digit' }).format(new Date(time));
  expect([monthAndDay(time), monthAndDay('')]).toEqual([written, '']);
});

test.each([
  ['2026-03-01T00:05', '00:05'],
  ['2026-02-28T23:59', '昨天'],
  ['2026-02-27T23:59', '02/27'],
  ['2025-03-01T12:00', '03/01'],
  ['bald', ''],
])('what happened at %s is dated %s', (time, written) => {
  // The present is fixed, so 23:59 the evening before is "昨天" though only eight hours have passed.
  expect(timeOrDay(time, new Date('2026-03-01T08:00'))).toBe(written);
});
