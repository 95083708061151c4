/**
 * Keeps the user's place while the login page or a newer build replaces this one, so that they go on where they were.
 */
import { isRecord, parseJson } from '../base/json.ts';
import { BUILD } from '../head/build.ts';
import { leaving } from '../platform/store/index.ts';
import { state } from '../state/app-state.ts';
import { view } from '../state/view.ts';

const KEY = 'ostrel_left_off';

interface LeftOff {
  /** The open conversation. If it is empty, or there is none, the home view shows. */
  conversation: string | null;
  page: typeof view.page;
  /** The build of the page that was left. */
  build: string;
}

const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
const isBackFromLogin = visit?.type === 'navigate' && new URL(document.referrer, location.href).pathname === '/login';

/** Where the user was; null unless they come from the login page or an older build. Reading it takes the browser a while. */
export const leftOff = isBackFromLogin ? readPlace() : visit?.type === 'reload' ? placeInOtherBuild() : null;

export const rememberPlace = () =>
  leaving.add(() => {
    const place: LeftOff = { conversation: state.currentConversationId, page: view.page, build: BUILD };
    sessionStorage.setItem(KEY, JSON.stringify(place));
  });

function placeInOtherBuild(): LeftOff | null {
  const place = readPlace();
  return place?.build === BUILD ? null : place;
}

function readPlace(): LeftOff | null {
  try {
    const kept: unknown = parseJson(sessionStorage.getItem(KEY) ?? '');
    return isRecord(kept) ? (kept as object as LeftOff) : null;
  } catch {
    // The browser may forbid the page to store anything.
    return null;
  }
}
