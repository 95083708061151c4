import { partsIn } from '../../../common/parts.ts';
import type { LoadedStore } from './backend.ts';
import { putNews } from './phone-cache.ts';

/**
 * Chooses what a page of the phone app starts from: the cache, what the server has told since the cache's revision, or both
 * together. Null stands for what isn't there, or not in time. The README says why, and what follows. The cache itself takes
 * the news, as a copy would cost the first screen time.
 */
export function startFrom(cache: LoadedStore | null, news: LoadedStore | null): LoadedStore | null {
  if (!cache || !news) return cache ?? news;
  if (news.damage > cache.damage) return cache;
  if (news.whole) return news;
  if (news.damage < cache.damage) return cache;
  putNews(cache, partsIn(news.parts));
  return { ...cache, rev: news.rev };
}
