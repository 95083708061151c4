import { afterEach, expect, test, vi } from 'vitest';
import { monthAndDay } from './text.ts';

afterEach(() => void vi.restoreAllMocks());

test.each(['zh-CN', 'zh', 'en-US', 'de'])('month and day stand as %s writes them', (language) => {
  const { DateTimeFormat } = Intl;
  vi.spyOn(navigator, 'language', 'get').mockReturnValue(language);
  vi.spyOn(Intl, 'DateTimeFormat').mockImplementation(function (_, format) {
    return new DateTimeFormat(language, format);
  } as typeof DateTimeFormat);
  const time = '2025-03-07T12:00:00';
  const written = new DateTimeFormat(language, { month: '2-digit', day: '2-digit' }).format(new Date(time));
  expect([monthAndDay(time), monthAndDay('')]).toEqual([written, '']);
});
