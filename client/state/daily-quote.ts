/** The quote of the day, on the home page and as a favourite. */
import { generateId } from '../base/ids.ts';
import { DAY_MS } from '../base/text.ts';
import { state } from './app-state.ts';
import { saveFavorites } from './conversations.ts';
import type { Favorite } from './records.ts';

export interface Quote {
  text: string;
  source: string;
}

const SAYINGS = [
  '灯不是为了照亮海，是为了让人知道岸在哪里。',
  '雾会散的。在那之前，先把茶喝完。',
  'ふふ，你迷路的样子，倒是走得很认真。',
  '别急着把今天过完，它还没有凉呢。',
  '我不劝你勇敢，我只陪你把窗推开。',
  '有些话放一夜再说，会淡一点，也会真一点。',
  '地图上没有你要去的地方——那就该由你来画了。',
  '难过不必讲道理，就像雨不必讲方向。',
  '你欠自己的那一觉，比欠别人的答复要紧。',
  '星星借光给我的时候，从不问我配不配。',
  '慢一点也算出发，船都是先松了缆才走的。',
  '说没事之前，先数三下——多半就不想说了。',
  '我记得的不是那场风暴，是谁替我顶住了门。',
  'ふふ，把烦恼递过来吧，我正缺一张书签。',
  '书读到一半合上，不叫放弃，叫等天亮。',
  '原谅不是把门打开，是不再整夜守着那扇门。',
  '你不用发光，夜里有一点温度就够了。',
  '走得远的人，口袋里都有一件没用的小东西。',
  '道别时别总回头——雾会以为你舍不得它。',
  '愿望要小声说，说得太响就成了命令。',
  '昨天已经靠岸了，别再替它划桨。',
  '今天什么都没做成——那也是撑过来的一天。',
];

/** The quotes in the order in which they are shown, one a day. */
export const VORIN_QUOTES: readonly Quote[] = Object.freeze(SAYINGS.map((text) => ({ text, source: '《雾海夜札》' })));

/** The quote of the day. It stays the same after midnight until the page is reloaded. */
let todayQuote: Quote | undefined;

/** The number of the day in its year; 1 on the first of January. */
export function getDayOfYear(): number {
  const now = new Date();
  // In UTC every day has 24 hours. Local days don't when daylight saving time begins or ends.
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
