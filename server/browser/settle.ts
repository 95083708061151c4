import { setTimeout as wait } from 'node:timers/promises';
import type { BrowserContext, Request } from 'playwright-core';

const LOOK_MS = 50;
/** The pause between two readings. */
const READ_MS = 250;
/** A page that has asked for nothing this long is still, unless a timer of its own goes on. */
const QUIET_MS = 500;
/** How long she waits for a page that asks for nothing, but hasn't answered either. */
const SILENT_MS = 3000;
/** How long she waits for a page that is busy: some are for ever. */
const BUSY_MS = 5000;
/** How long she waits for the first words of a page that is busy. */
const EMPTY_MS = 10_000;

/** What pages draw their words from. Pictures, videos, streams of events and reports come and go without that. */
const DRAWN_FROM = new Set(['document', 'stylesheet', 'script', 'xhr', 'fetch']);

/** What the pages of a window ask for because of a step. */
export interface Activity {
  /** Begins a step: what pages ask for from now on is its doing. With `goesOn`, so is what the last one waits for. */
  begin(goesOn: boolean): void;
  /** Whether a page still waits for an answer. */
  isWaiting(): boolean;
  /** For how many milliseconds no page has waited for one. */
  quietFor(): number;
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
  async function pause(ms: number) {
    await wait(ms, undefined, { signal });
    waited += ms;
    await opened();
  }
  await opened();
  const isStill = () => activity.quietFor() >= QUIET_MS && (isLook || waited >= QUIET_MS);
  for (;;) {
    while (!isStill() && waited < BUSY_MS) await pause(LOOK_MS);
    const reading = await read(waited >= BUSY_MS);
    const isBusy = activity.isWaiting();
    const isDone = reading && !isBusy && (isLook || (isAnswer(reading) && !reading.isEmpty));
    const longest = !isBusy ? SILENT_MS : reading?.isEmpty ? EMPTY_MS : BUSY_MS;
    if (reading && (isDone || waited >= longest)) return reading;
    await pause(READ_MS);
  }
}

export function watchActivity(context: BrowserContext): Activity {
  const underWay = new Set<Request>();
  const ofStep = new Set<Request>();
  /** What pages ask for again and again without her doing. */
  const usual = new Set<string>();
  let latest = 0;

  context.on('request', (request) => {
    if (!DRAWN_FROM.has(request.resourceType())) return;
    underWay.add(request);
    if (usual.has(kindOf(request))) return;
    ofStep.add(request);
    latest = performance.now();
  });
  function end(request: Request) {
    underWay.delete(request);
    if (ofStep.delete(request)) latest = performance.now();
  }
  context.on('requestfinished', end);
  context.on('requestfailed', end);
  // Nobody tells how the requests of a closed tab have ended.
  context.on('page', (page) => page.on('close', () => [...underWay].filter(isGone).forEach(end)));

  return {
    begin(goesOn) {
      usual.clear();
      for (const request of underWay) usual.add(kindOf(request));
      if (!goesOn) ofStep.clear();
    },
    isWaiting: () => ofStep.size > 0,
    quietFor: () => (ofStep.size > 0 ? 0 : performance.now() - latest),
  };
}

/** Requests of one kind differ in nothing but numbers, such as the time. */
function kindOf(request: Request): string {
  const body = request.postData()?.slice(0, 500) ?? '';
  return `${request.method()} ${request.url().replace(/[?#].*/s, '')} ${body}`.replace(/\d+/g, '');
}

function isGone(request: Request): boolean {
  try {
    return request.frame().page().isClosed();
  } catch {
    // It belongs to no page, or to one that is still opening.
    return false;
  }
}
