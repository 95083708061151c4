/** The quote of the day, on the home page and as a favourite. */
import { generateId } from '../base/ids.ts';
import { state } from './app-state.ts';
import { saveFavorites } from './conversations.ts';
import { VORIN_QUOTES, type Quote } from './persona/quotes.ts';
import type { Favorite } from './records.ts';

const DAY_MS = 86_400_000;

/** Stays the same after midnight until the page is reloaded. */
let todayQuote: Quote | undefined;

/** 1 on the first of January. */
export function getDayOfYear(): number {
  const now = new Date();
  // In UTC, where every day has 24 hours. Local days don't when daylight saving time begins or ends.
  return (Date.UTC(now.getFullYear(), now.getMonth(), now.getDate()) - Date.UTC(now.getFullYear(), 0, 0)) / DAY_MS;
}

export function getTodayQuote(): Quote {
  return VORIN_QUOTES[getDayOfYear() % VORIN_QUOTES.length]!;
}

/** The local date, such as "2031-4-9". Favourites store it as `quoteDate`. */
export function getTodayKey(): string {
  const now = new Date();
  return `${now.getFullYear()}-${now.getMonth() + 1}-${now.getDate()}`;
}

export function loadDailyQuote(): Quote {
  todayQuote = getTodayQuote();
  return todayQuote;
}

const isFromToday = ({ type, quoteDate }: Favorite) => type === 'quote' && quoteDate === getTodayKey();

export function isTodayQuoteFavorite(): boolean {
  return state.favorites.some(isFromToday);
}

export function toggleQuoteFavorite() {
  if (isTodayQuoteFavorite()) {
    state.favorites = state.favorites.filter((favorite) => !isFromToday(favorite));
  } else {
    const { text, source } = todayQuote ?? loadDailyQuote();
    state.favorites.push({
      id: generateId(),
      type: 'quote',
      quoteDate: getTodayKey(),
      text,
      source,
      createdAt: new Date().toISOString(),
    });
  }
  saveFavorites();
}
