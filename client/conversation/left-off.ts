/** Keeps the user's place while the login page replaces this one, so that they go on where they were. */
import { isRecord, parseJson } from '../base/json.ts';
import { leaving } from '../platform/store/index.ts';
import { state } from '../state/app-state.ts';
import { view } from '../state/view.ts';

const KEY = 'ostrel_left_off';

interface LeftOff {
  /** The open conversation. If it is empty, or there is none, the home view shows. */
  conversation: string | null;
  page: typeof view.page;
}

const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
const isBackFromLogin = visit?.type === 'navigate' && new URL(document.referrer, location.href).pathname === '/login';

/** Where the user was; null unless they come from the login page. Reading it takes the browser a while. */
export const leftOff = isBackFromLogin ? readPlace() : null;

export const rememberPlace = () =>
  leaving.add(() => {
    const place: LeftOff = { conversation: state.currentConversationId, page: view.page };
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
