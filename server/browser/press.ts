import type { Locator } from 'playwright-core';
import type { Limits } from './within.ts';

/** How long a thing may be in the way before something counts as covered. */
const TRIAL_MS = 300;

/** How long a press lasts. Like with a person, pages take in meanwhile what was typed into the field that it leaves. */
const HOLD_MS = 50;

/** The most that a field's drawing can be high. What is higher may hold a dialog that lies over the field. */
const MAX_HEIGHT = 100;

/**
 * Presses a thing. Where a page has drawn something else in a field's place, that is pressed. `findAgain` rejects if the
 * thing isn't certain any more.
 */
export async function press(thing: Locator, limits: Limits, findAgain = async () => thing) {
  const held = await thing.evaluateHandle(holdStill, undefined, limits);
  try {
    await pressStill(thing, limits, findAgain);
  } finally {
    // The press may have led to another page.
    void held.evaluate((letGo) => letGo()).catch(() => {});
  }
}

async function pressStill(thing: Locator, limits: Limits, findAgain: () => Promise<Locator>) {
  let place = await placeOf(thing, limits);
  // What is off, or lies under suggestions, may be waiting for her to leave the field that she has filled in.
  if (!place.isFree && (await thing.evaluate(isInOtherField, undefined, limits)))
    for (const leave of [leaveField, pressSpace]) {
      await leave(thing, limits);
      place = await placeOf(thing, limits);
      if (place.isFree) break;
    }
  // Lists are often covered while they get other entries.
  if (!place.isFree && !place.box) await reach(thing, limits);
  const same = await findAgain();
  // It may stand elsewhere than before.
  if (place.box) place = await placeOf(same, limits);
  // Without the key, each choice in such a list would take back the others.
  const isOneOfMany = await same.evaluate((element) => element.matches('select[multiple] option'), undefined, limits);
  const modifiers: 'ControlOrMeta'[] = isOneOfMany ? ['ControlOrMeta'] : [];
  await (place.box ?? same).click({ ...limits, position: place.position, modifiers, delay: HOLD_MS });
}

/**
 * Stops what moves a thing for ever, such as the pulse of a button: a press waits until the thing has come to rest.
 * Returns what lets it go on. Runs in the page.
 */
function holdStill(thing: Element) {
  const moves: Animation[] = [];
  for (
    let box: Element | null = thing;
    box;
    box = box.parentElement ?? (box.getRootNode() as Partial<ShadowRoot>).host ?? null
  )
    moves.push(...box.getAnimations().filter((each) => each.effect?.getComputedTiming().endTime === Infinity));
  const running = moves.filter(({ playState }) => playState === 'running');
  for (const each of running) each.pause();
  return () => running.forEach((each) => each.play());
}

/** Where to press for a thing: in a `box` if not in its own middle, and whether that is free and works now. */
async function placeOf(thing: Locator, limits: Limits) {
  if (!(await thing.isEnabled(limits))) return { isFree: false, box: null, position: undefined };
  const terms = { isCovered: await isCovered(thing, limits), maxHeight: MAX_HEIGHT };
  const found = await thing.evaluateHandle(findPlace, terms, limits);
  const box = (await found.getProperty('box')).asElement();
  return { box, ...(await found.evaluate(({ isFree, position }) => ({ isFree, position }))) };
}

async function isCovered(thing: Locator, limits: Limits): Promise<boolean> {
  // On a busy machine, a trial may end before it tells anything.
  for (let timeout = TRIAL_MS; timeout < limits.timeout; timeout *= 2) {
    const error = await thing.hover({ ...limits, timeout, trial: true }).then(() => null, String);
    if (!error) return false;
    if (/element is (not visible|outside)|intercepts pointer events/.test(error)) return true;
  }
  return false;
}

/** Waits until a thing works and lies free. Pages hear of a trial press, and close their lists, but not of a move. */
async function reach(thing: Locator, limits: Limits) {
  await (await thing.elementHandle(limits))!.waitForElementState('enabled', limits);
  await thing.hover({ ...limits, trial: true });
}

/** Whether the keys go to another field than this one. Runs in the page. */
function isInOtherField(thing: Element) {
  const active = thing.ownerDocument.activeElement;
  return active !== null && active !== thing && active !== thing.ownerDocument.body;
}

const leaveField = (thing: Locator, limits: Limits) =>
  thing.evaluate((each) => (each.ownerDocument.activeElement as HTMLElement | null)?.blur(), undefined, limits);

/** Presses free space, since some pages close their lists and calendars only then. */
async function pressSpace(thing: Locator, limits: Limits) {
  const found = await thing.evaluateHandle(findSpace, undefined, limits);
  const box = (await found.getProperty('box')).asElement();
  const position = await found.evaluate((space) => space.position);
  if (box) await box.click({ ...limits, timeout: TRIAL_MS, position }).catch(() => {});
}

/** Finds the nearest space around a thing where a press does nothing. Runs in the page. */
function findSpace(thing: Element) {
  const root = thing.getRootNode() as Document | ShadowRoot;
  for (let box = thing.parentElement; box; box = box.parentElement) {
    // Beside a dialog, a press may close that.
    if (box.matches('dialog, [role$=dialog]')) break;
    if (box.closest('a, button, label') || getComputedStyle(box).cursor === 'pointer') continue;
    const { x, y, width, height } = box.getBoundingClientRect();
    for (let place = 0; place < 100; place++) {
      const position = { x: (width * ((place % 10) + 0.5)) / 10, y: (height * (Math.floor(place / 10) + 0.5)) / 10 };
      if (root.elementFromPoint(x + position.x, y + position.y) === box) return { box, position };
    }
  }
  return { box: null, position: undefined };
}

/**
 * Finds where to press for a thing. For a covered field, this is the nearest box around it that holds no other field and
 * gets the presses there, or else its label. The place is the field's own, or the start of what is drawn if the field has
 * no size, since there may be links further on. Runs in the page.
 */
function findPlace(thing: Element, { isCovered, maxHeight }: { isCovered: boolean; maxHeight: number }) {
  const root = thing.getRootNode() as Document | ShadowRoot;
  const isShown = ({ width, height }: DOMRect) => width > 1 && height > 1;
  /** Whether a box gets the presses at this place, and no link or dialog in it. */
  const isFree = (box: Element, x: number, y: number) => {
    const hit = root.elementFromPoint(x, y);
    const other = hit?.closest('a, dialog, [role$=dialog]');
    return box.contains(hit) && (!other || other.contains(thing));
  };
  /** The first free place of a label. */
  const placeIn = (label: Element) => {
    const { x, y, width, height } = label.getBoundingClientRect();
    let start = 8;
    while (start < width && !isFree(label, x + start, y + height / 2)) start += 8;
    return { isFree: start < width, box: label, position: { x: start < width ? start : 8, y: height / 2 } };
  };

  const own = { isFree: !isCovered, box: null, position: undefined };
  let shown = thing.getBoundingClientRect();
  if (!isCovered) {
    // A checkbox that is no field holds its label.
    const isInLink = !isFree(thing, shown.x + shown.width / 2, shown.y + shown.height / 2);
    return isInLink && thing.matches('[aria-checked]:not(input)') ? placeIn(thing) : own;
  }
  if (thing.tagName !== 'INPUT') return own;
  for (let box = thing.parentElement; box && box.querySelectorAll('input').length === 1; box = box.parentElement) {
    const around = box.getBoundingClientRect();
    if (around.height > maxHeight) break;
    if (!isShown(shown)) shown = new DOMRect(around.x, around.y, Math.min(16, around.width), around.height);
    const [x, y] = [shown.x + shown.width / 2, shown.y + shown.height / 2];
    if (isShown(around) && isFree(box, x, y))
      return { isFree: true, box, position: { x: x - around.x, y: y - around.y } };
  }
  const label = (thing as HTMLInputElement).labels?.[0];
  if (!label) return own;
  label.scrollIntoView({ block: 'center', behavior: 'instant' });
  return placeIn(label);
}
