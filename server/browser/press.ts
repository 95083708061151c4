import type { Locator } from 'playwright-core';

export interface Limits {
  timeout: number;
  signal: AbortSignal;
}

/** The time after which a field counts as covered. */
const TRIAL_MS = 300;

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
  // What is off, or lies under suggestions, may be waiting for her to leave the field that she has filled in.
  if ((await thing.evaluate(isInOtherField, undefined, limits)) && (await isUnreachable(thing, limits)))
    await leaveField(thing, limits);
  const isField = await thing.evaluate((element) => element.tagName === 'INPUT', undefined, limits);
  const isCovered = isField && (await isUnreachable(thing, limits));
  const found = isCovered ? await thing.evaluateHandle(findDrawn, MAX_HEIGHT, limits) : null;
  const drawn = (await found?.getProperty('box'))?.asElement();
  // Lists are often covered while they get other entries.
  if (!drawn) await thing.hover({ ...limits, trial: true });
  const same = await findAgain();
  if (!drawn) {
    // Without the key, each choice in such a list would take back the others.
    const isOneOfMany = await same.evaluate((element) => element.matches('select[multiple] option'), undefined, limits);
    return same.click({ ...limits, modifiers: isOneOfMany ? ['ControlOrMeta'] : [] });
  }
  await drawn.click({ ...limits, position: await found!.evaluate(({ position }) => position) });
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

/** Whether the keys go to another field than this one. Runs in the page. */
function isInOtherField(thing: Element) {
  const active = thing.ownerDocument.activeElement;
  return active !== null && active !== thing && active !== thing.ownerDocument.body;
}

/** Leaves the field, also by a press on free space if need be: some pages close their lists and calendars only then. */
async function leaveField(thing: Locator, limits: Limits) {
  await thing.evaluate((each) => (each.ownerDocument.activeElement as HTMLElement | null)?.blur(), undefined, limits);
  if (!(await isUnreachable(thing, limits))) return;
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
 * Whether a press wouldn't get to a thing now. The library's own trial of a press is none: it hides it from most of a
 * page, but not from what closes lists and calendars at a press elsewhere.
 */
async function isUnreachable(thing: Locator, limits: Limits): Promise<boolean> {
  const options = { ...limits, timeout: TRIAL_MS };
  try {
    await thing.hover({ ...options, trial: true });
    await (await thing.elementHandle(options))!.waitForElementState('enabled', options);
    return false;
  } catch {
    return true;
  }
}

/**
 * Finds what to press in place of a covered field, and where: the nearest box around it that holds no other field and
 * gets the presses there, or else its label. The place is the field's own, or the start of what is drawn if the field has
 * no size, since there may be links further on. Runs in the page.
 */
function findDrawn(field: Element, maxHeight: number) {
  const root = field.getRootNode() as Document | ShadowRoot;
  const isShown = ({ width, height }: DOMRect) => width > 1 && height > 1;
  /** Whether a box gets the presses at this place, and no link or dialog in it. */
  const isFree = (box: Element, x: number, y: number) => {
    const hit = root.elementFromPoint(x, y);
    const other = hit?.closest('a, dialog, [role$=dialog]');
    return box.contains(hit) && (!other || other.contains(field));
  };
  let shown = field.getBoundingClientRect();
  for (let box = field.parentElement; box && box.querySelectorAll('input').length === 1; box = box.parentElement) {
    const around = box.getBoundingClientRect();
    if (around.height > maxHeight) break;
    if (!isShown(shown)) shown = new DOMRect(around.x, around.y, Math.min(16, around.width), around.height);
    const [x, y] = [shown.x + shown.width / 2, shown.y + shown.height / 2];
    if (isShown(around) && isFree(box, x, y)) return { box, position: { x: x - around.x, y: y - around.y } };
  }
  const label = (field as HTMLInputElement).labels?.[0];
  if (!label) return { box: null };
  label.scrollIntoView({ block: 'center', behavior: 'instant' });
  const { x, y, width, height } = label.getBoundingClientRect();
  let start = 8;
  while (start < width && !isFree(label, x + start, y + height / 2)) start += 8;
  return { box: label, position: { x: start < width ? start : 8, y: height / 2 } };
}
