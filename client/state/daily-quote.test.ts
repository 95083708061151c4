/*
 * Checks the quote of the day against a fake clock: which quote a date gives, how it becomes a
 * favourite and what midnight changes. Each test sets its own time and starts without favourites,
 * but the quote last loaded lives in the module and carries over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emptyStore } from '../../test/memory-store.ts';
import { state } from './app-state.ts';
import {
  getDayOfYear,
  getTodayKey,
  getTodayQuote,
  isTodayQuoteFavorite,
  loadDailyQuote,
  toggleQuoteFavorite,
  VORIN_QUOTES,
} from './daily-quote.ts';

beforeEach(() => {
  // A time zone with daylight saving time.
  vi.stubEnv('TZ', 'Europe/Berlin');
  vi.useFakeTimers();
  emptyStore();
  state.favorites = [];
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

// Each row gives the time, day, key and quote index, which is the day modulo 22: 182 leaves 6, and
// 366 in a leap year leaves 14. Half past midnight in July would fall on day 181 if elapsed local
// hours were counted.
test.each([
  ['2031-01-01T00:00', 1, '2031-1-1', 1],
  ['2031-01-22T23:59', 22, '2031-1-22', 0],
  ['2031-07-01T00:30', 182, '2031-7-1', 6],
  ['2032-12-31T12:00', 366, '2032-12-31', 14],
])('the day of the year, its key and its quote on %s', (now, day, key, quote) => {
  vi.setSystemTime(new Date(now));
  expect([getDayOfYear(), getTodayKey()]).toEqual([day, key]);
  expect(getTodayQuote()).toBe(VORIN_QUOTES[quote]);
});

test('a quote can be a favourite once a day; after midnight, the one still shown counts for the new day', () => {
  vi.setSystemTime(new Date('2031-04-09T23:59'));
  const shown = loadDailyQuote();
  toggleQuoteFavorite();
  expect(isTodayQuoteFavorite()).toBe(true);

  // Nothing reloads the quote, so the old text is stored under the new date.
  vi.setSystemTime(new Date('2031-04-10T00:01'));
  expect(isTodayQuoteFavorite()).toBe(false);
  toggleQuoteFavorite();
  expect(state.favorites).toMatchObject([
    { type: 'quote', quoteDate: '2031-4-9', ...shown },
    { type: 'quote', quoteDate: '2031-4-10', ...shown },
  ]);

  toggleQuoteFavorite();
  expect(state.favorites).toMatchObject([{ quoteDate: '2031-4-9' }]);
});

test('22 quotes, each short enough for one line on the home page', () => {
  const texts = VORIN_QUOTES.map(({ text }) => text);
  expect(new Set(texts).size).toBe(22);
  expect(texts.filter((text) => text.length < 15 || text.length > 30)).toEqual([]);
  expect(texts.filter((text) => /[\u3040-\u30ff]/.test(text))).toHaveLength(2);
  expect(texts.filter((text) => text.includes('——'))).toHaveLength(4);
  expect(new Set(VORIN_QUOTES.map(({ source }) => source))).toEqual(new Set(['《雾海夜札》']));
});
