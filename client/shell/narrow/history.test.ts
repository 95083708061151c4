/*
 * Runs the history module against a small model of a browser whose steps arrive later, as popstate
 * events. Taps open things, arrive plays the user's back gesture, and screen shows what is open
 * beside the browser's position, so both can be compared after the timers have run. The module and
 * the model live through all tests, so each test must end at the home view on entry 0.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { enterPage, openDraft, showConversationList, view } from '../../state/view.ts';
import { closeLayer, type Layer, openLayer, openLayers } from '../../ui/layers.ts';
import { addressOpening } from '../../ui/open-address.ts';
import { startHistory } from './history.ts';

let isNarrow = true;
vi.mock('../../base/layout.ts', () => ({ EXT_FLOAT_MQ: '', isNarrow: () => isNarrow }));
vi.useFakeTimers();

/** A browser's history, whose steps take their time. */
const browser = {
  entries: [null] as unknown[],
  at: 0,
  stepMs: 5,
  refuses: false,
  get state() {
    return browser.entries[browser.at];
  },
  // As in a browser, a new entry drops all that lie ahead of the current one.
  pushState(state: unknown) {
    if (browser.refuses) throw new DOMException('too many calls', 'SecurityError');
    browser.entries.splice(browser.at + 1, Infinity, state);
    browser.at += 1;
  },
  replaceState: (state: unknown) => void (browser.entries[browser.at] = state),
  go: (steps: number) => void setTimeout(() => browser.arrive(steps), browser.stepMs),
  arrive(steps: number) {
    // A step below the first entry would leave the page, which the module must never cause.
    expect(browser.at + steps).toBeGreaterThanOrEqual(0);
    // A step past the last entry does nothing and sends no event.
    if (browser.at + steps >= browser.entries.length) return;
    browser.at += steps;
    dispatchEvent(Object.assign(new Event('popstate'), { state: browser.state }));
  },
};
vi.stubGlobal('history', browser);
// The model has to be in place by now, since startHistory at once writes index 0 into the entry
// that holds null.
startHistory();

/**
 * Long enough for the pause of 50 ms, a step of 5 ms and the pause that follows it.
 */
const settle = () => vi.advanceTimersByTimeAsync(200);
const touch = () => dispatchEvent(new Event('touchend'));

/** What is open, from bottom to top, and the number of entries before the browser's own. */
const screen = () =>
  [view.chat, view.page, ...openLayers().map(({ element }) => element.id)].join().concat(` ${browser.at}`);

function open(id: string, leave?: () => void) {
  const layer: Layer = {
    element: Object.assign(document.createElement('div'), { id }),
    leave: leave ?? (() => closeLayer(layer)),
  };
  openLayer(layer);
  return layer;
}

/** The user opens this by a tap. */
async function tap(act: () => unknown) {
  // The touch must come before the act, or the new entry would have to wait for the next one.
  touch();
  act();
  await settle();
}

/**
 * Calls arrive without a touch, so no entry can be added until the next tap.
 */
async function goBack(entries = 1) {
  browser.arrive(-entries);
  await settle();
}

beforeEach(() => {
  browser.stepMs = 5;
  browser.refuses = false;
  isNarrow = true;
});
afterEach(async () => {
  openLayers().forEach(closeLayer);
  await tap(showConversationList);
  // Outlasts the limit of 1000 ms for a step, so that the tap below can start a new one if entries
  // are left over.
  await vi.advanceTimersByTimeAsync(2000);
  await tap(() => {});
  expect(screen()).toBe('home, 0');
});

test('going back leads through all that is open, and one entry is there for each', async () => {
  await tap(openDraft);
  await tap(() => enterPage('memory'));
  await tap(() => open('menu'));
  expect(screen()).toBe('draft,memory,menu 3');
  const seen = [];
  for (let press = 0; press < 3; press += 1) {
    await goBack();
    seen.push(screen());
  }
  expect(seen).toEqual(['draft,memory 2', 'draft, 1', 'home, 0']);
});

test('one press goes back once, although the browser skips entries', async () => {
  await tap(openDraft);
  await tap(() => enterPage('memory'));
  await tap(() => open('dialog'));
  // The browser falls from entry 3 to 0, yet only the dialog closes. Two things are still open, so
  // the module steps forward again to entry 2.
  await goBack(3);
  expect(screen()).toBe('draft,memory 2');
});

test('what stays open keeps its entry, and its question gets one with the next touch', async () => {
  // Leaving the selection doesn't close it but opens a question above it. That makes two layers,
  // but without a touch the module can only return to entry 1, which still lies ahead.
  await tap(() => open('selection', () => void open('question')));
  const { length } = browser.entries;
  await goBack();
  expect([screen(), browser.entries.length]).toEqual(['home,,selection,question 1', length]);
  await goBack();
  expect(screen()).toBe('home,,selection 1');
  await goBack();
  await tap(() => {});
  expect(screen()).toBe('home,,selection,question 2');
});

test('one task that closes and opens leaves the history alone', async () => {
  await tap(openDraft);
  const { entries } = browser;
  const before = [...entries];
  await tap(() => {
    showConversationList();
    openDraft();
  });
  // Compares the entries by identity: one removed and added again would be a new object. Both
  // changes fall into one pause, after which one entry is wanted, as before.
  expect(entries.every((entry, at) => entry === before[at])).toBe(true);
});

test('what opens while an entry is being removed gets its own afterwards', async () => {
  browser.stepMs = 200;
  const menu = open('menu');
  await tap(() => {});
  await tap(() => closeLayer(menu));
  // The step away from the menu's entry starts after 50 ms and takes 200, so it is still under way
  // when the settings open at 200.
  await tap(() => open('settings'));
  expect(screen()).toBe('home,,settings 1');
  await vi.advanceTimersByTimeAsync(300);
  expect([screen(), browser.entries.length]).toEqual(['home,,settings 1', 2]);
  await goBack();
  expect(screen()).toBe('home, 0');
});

test('a step that comes late closes nothing, and one that never comes holds up nothing for long', async () => {
  // Both steps outlast the limit of 1000 ms. The first arrives after 3000, when it no longer
  // counts as the module's own; it closes nothing because it lands on the entry that "low" needs.
  // The second doesn't arrive within the test, and the next touch starts another.
  for (const stepMs of [3000, 1e7]) {
    browser.stepMs = stepMs;
    await tap(() => open('low'));
    const high = open('high');
    await tap(() => {});
    await tap(() => closeLayer(high));
    await vi.advanceTimersByTimeAsync(4000);
    expect(openLayers().map(({ element }) => element.id)).toEqual(['low']);
    browser.stepMs = 5;
    await tap(() => {});
    expect(screen()).toBe('home,,low 1');
    await goBack();
    expect(screen()).toBe('home, 0');
  }
});

test('a page that opens another address isn’t held back by a step of its own', async () => {
  await tap(openDraft);
  addressOpening.call();
  showConversationList();
  await settle();
  // The draft is closed, but its entry stays, as a step now could stop the other address from
  // opening.
  expect(screen()).toBe('home, 1');
  // Nobody has answered there, and the user goes on.
  await tap(() => {});
  expect(screen()).toBe('home, 0');
});

test('a browser that refuses entries gets them later', async () => {
  browser.refuses = true;
  await tap(openDraft);
  expect(screen()).toBe('draft, 0');
  browser.refuses = false;
  // The refused entry wasn't counted, so the next touch tries again.
  await tap(() => {});
  expect(screen()).toBe('draft, 1');
});

test('the forward button and entries of others change nothing', async () => {
  await tap(openDraft);
  await tap(() => browser.pushState(null));
  // Announces the foreign entry, whose state has no index, and the module ignores it. Going back
  // from there reaches the draft's own entry, so the draft stays open.
  browser.arrive(0);
  await goBack();
  expect(screen()).toBe('draft, 1');
  await goBack();
  // The forward button reaches the old entry of the draft. Nothing reopens, and the module steps
  // back to 0.
  browser.arrive(1);
  await settle();
  expect(screen()).toBe('home, 0');
});

test('a page that turns wide has no entries, and gets them when it is narrow again', async () => {
  await tap(openDraft);
  isNarrow = false;
  await tap(() => enterPage('memory'));
  // Without a narrow page no entries are wanted, so the one of the draft is given up too.
  expect(screen()).toBe('draft,memory 0');
  isNarrow = true;
  await tap(() => {});
  expect(screen()).toBe('draft,memory 2');
});
