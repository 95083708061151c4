import { setTimeout as wait } from 'node:timers/promises';
import type { BrowserContext, Page, Request } from 'playwright-core';

const PAUSE_MS = 50;
/** The pause between two readings. */
const READ_PAUSE_MS = 250;

/** A page that has waited for nothing this long is still. It may have timers of its own meanwhile. */
const QUIET_MS = 500;
/** The same for a page that shows nothing new yet. */
const SILENT_MS = 3000;
/** How long she waits for a page to become still: some never are. */
const BUSY_MS = 5000;
/** How long she waits for a page's first words. */
const EMPTY_MS = 10_000;
/** How long a page is waited for on behalf of other sites, whose advertisements may be out of reach. */
const ASIDE_MS = 2000;
/** What a page asks for more often in one step, it asks for all the time. */
const MAX_ALIKE = 3;

/** What pages draw their words from. Pictures, videos, streams of events and reports come and go without that. */
const DRAWN_FROM = new Set(['document', 'stylesheet', 'script', 'xhr', 'fetch']);

/** What the pages of a window ask for because of a step. */
export interface Activity {
  /** Begins a step: what pages ask for from now on is its doing. With `goesOn`, so is what the last one waits for. */
  begin(goesOn: boolean): void;
  /** Whether a page still waits for an answer. */
  isWaiting(): boolean;
  /** For how many milliseconds no page has waited for one. Before a page has words, all that it asks for matters. */
  quietFor(isEmpty: boolean): number;
}

interface Reader<T> {
  /** Completes when the page that is opening has answered. */
  opened(): Promise<unknown>;
  /** Reads the page. Gives null when it changes meanwhile, unless this is the `last` attempt. */
  read(isLast: boolean): Promise<T | null>;
  /** Whether the page has visibly answered the step, as far as it has to. */
  isAnswer(reading: T): boolean;
  /** Whether the step was none to which a page answers. */
  isLook: boolean;
  signal: AbortSignal;
}

/** Reads a page when it has done what the step has set off, or after a few seconds as far as it has got. */
export async function readWhenStill<T extends { isEmpty: boolean }>(activity: Activity, reader: Reader<T>): Promise<T> {
  const { opened, read, isAnswer, isLook, signal } = reader;
  // The time until a new page answers doesn't count.
  let waited = 0;
  async function spend<R>(work: Promise<R>): Promise<R> {
    const start = performance.now();
    const result = await work;
    waited += performance.now() - start;
    return result;
  }
  const quietFor = (isEmpty = false) => Math.min(activity.quietFor(isEmpty), isLook ? Infinity : waited);
  for (;;) {
    await opened();
    const isLast = waited >= BUSY_MS;
    if (quietFor() < QUIET_MS && !isLast) {
      await spend(wait(PAUSE_MS, undefined, { signal }));
      continue;
    }
    const reading = await spend(read(isLast));
    if (reading) {
      const { isEmpty } = reading;
      const isOwed = !isLook && (isEmpty || !isAnswer(reading));
      if (quietFor(isEmpty) >= (isOwed ? SILENT_MS : QUIET_MS) || waited >= (isEmpty ? EMPTY_MS : BUSY_MS))
        return reading;
    }
    await spend(wait(READ_PAUSE_MS, undefined, { signal }));
  }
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
  context.on('page', (page) =>
    page.on('close', () => [...underWay].filter((request) => pageOf(request) === page).forEach(end)),
  );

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
