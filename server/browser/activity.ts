import type { BrowserContext, Page, Request } from 'playwright-core';

/** What pages draw their words from. Pictures, videos, streams of events and reports come and go without that. */
const DRAWN_FROM = new Set(['document', 'stylesheet', 'script', 'xhr', 'fetch']);

/** What a page asks for more often in one step, it asks for all the time. */
const MAX_ALIKE = 3;

/** How long other sites count, whose advertisements may be out of reach. */
const ASIDE_MS = 2000;

/** What the pages of a window ask for because of a step. */
export interface Activity {
  /** Begins a step: what pages ask for from now on is its doing. With `goesOn`, so is what the last one waits for. */
  begin(goesOn: boolean): void;
  /** Whether a page still waits for an answer. */
  isWaiting(): boolean;
  /** For how many milliseconds no page has waited for one. Before a page has words, all that it asks for matters. */
  quietFor(isEmpty: boolean): number;
}

export function watchActivity(context: BrowserContext): Activity {
  const underWay = new Set<Request>();
  const ofStep = new Set<Request>();
  /** How often pages have asked for each kind of thing. */
  const asked = new Map<string, number>();
  let latest = 0;

  context.on('request', (request) => {
    if (!DRAWN_FROM.has(request.resourceType())) return;
    underWay.add(request);
    const kind = kindOf(request);
    const times = asked.get(kind) ?? 0;
    asked.set(kind, times + 1);
    if (times >= MAX_ALIKE) return;
    ofStep.add(request);
    latest = performance.now();
    if (isAside(request)) setTimeout(forget, ASIDE_MS, request).unref();
  });
  function forget(request: Request) {
    if (ofStep.delete(request)) latest = performance.now();
  }
  function end(request: Request) {
    underWay.delete(request);
    forget(request);
  }
  context.on('requestfinished', end);
  context.on('requestfailed', end);
  // Nobody tells how the requests of a closed tab have ended.
  const watch = (page: Page) =>
    page.on('close', () => [...underWay].filter((request) => pageOf(request) === page).forEach(end));
  context.pages().forEach(watch);
  context.on('page', watch);

  return {
    begin(goesOn) {
      asked.clear();
      // What is like it from now on isn't the step's doing, but a page's way to hear of news.
      for (const request of underWay) asked.set(kindOf(request), MAX_ALIKE);
      if (!goesOn) ofStep.clear();
    },
    isWaiting: () => ofStep.size > 0,
    quietFor: (isEmpty) => ((isEmpty ? underWay : ofStep).size > 0 ? 0 : performance.now() - latest),
  };
}

/** Requests of one kind differ in nothing but numbers, such as the time. */
function kindOf(request: Request): string {
  const body = request.postData()?.slice(0, 500) ?? '';
  return `${request.method()} ${request.url().replace(/[?#].*/s, '')} ${body}`.replace(/\d+/g, '');
}

/** Whether a page has built in something of another site. */
function isAside(request: Request): boolean {
  const page = pageOf(request);
  if (!page || /xhr|fetch/.test(request.resourceType())) return false;
  const isWhole = request.isNavigationRequest() && request.frame() === page.mainFrame();
  return !isWhole && siteOf(request.url()) !== siteOf(page.url());
}

const siteOf = (url: string) => URL.parse(url)?.hostname.split('.').slice(-2).join('.');

/** The tab that asks; null for a tab that is still opening, and for what serves several tabs. */
function pageOf(request: Request): Page | null {
  try {
    return request.frame().page();
  } catch {
    return null;
  }
}
