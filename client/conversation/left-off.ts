/**
 * Keeps the user's place while the login page replaces this one, so that they go on where they were. What they had
 * typed is there again however the page was loaded anew: a phone also ends pages by itself.
 */
import { isRecord, parseJson } from '../base/json.ts';
import { leaving } from '../platform/store/index.ts';
import { state } from '../state/app-state.ts';
import { view } from '../state/view.ts';

const KEY = 'ostrel_left_off';

interface LeftOff {
  /** The open conversation; null on the home view. */
  conversation: string | null;
  page: typeof view.page;
  /** What the user had typed and not sent. */
  draft: string;
}

const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
const isNewVisit = visit?.type === 'navigate';
const isBackFromLogin = isNewVisit && new URL(document.referrer, location.href).pathname === '/login';

/** Reading it takes the browser a while, which a new visit saves. */
const kept = isNewVisit && !isBackFromLogin ? null : readPlace();

/** Where the user was; null unless they come from the login page. */
export const leftOff = isBackFromLogin ? kept : null;
export const unsentText = kept?.draft ?? '';

export const keepPlace = (draftNow: () => string) =>
  leaving.add(() => {
    const conversation = view.chat === 'conversation' ? state.currentConversationId : null;
    const place: LeftOff = { conversation, page: view.page, draft: draftNow() };
    sessionStorage.setItem(KEY, JSON.stringify(place));
  });

function readPlace(): LeftOff | null {
  try {
    const kept: unknown = parseJson(sessionStorage.getItem(KEY) ?? '');
    return isRecord(kept) ? (kept as object as LeftOff) : null;
  } catch {
    // The browser may forbid the page to store anything.
    return null;
  }
}
