import { setTimeout as wait } from 'node:timers/promises';
import type { JSHandle, Locator } from 'playwright-core';
import { cutText } from '../../common/text.ts';
import { Refused } from '../http.ts';
import { exampleFor, inFormOf } from './field-form.ts';
import { press } from './press.ts';
import { type Limits, within } from './within.ts';

/** Fields with several lines. */
const TEXTS = 'textarea, [contenteditable]:not([contenteditable=false])';
const FIELDS = `input:not([type=hidden]), select, ${TEXTS}`;
const DRAWN_LISTS = '[role=combobox], [aria-haspopup=listbox]';

/** The types of fields with one line that take keys. */
const LINE = /^(text|search|email|tel|url|password|number)$/;

/** The most characters that are typed key by key, since a page may take 15 ms for each. */
const MAX_KEYS = 50;

/** How long a covered field may take to be pressed before it gets the words anyway. */
const PRESS_MS = 1000;
/** How often a drawn list is looked for after a press, and the time before each look. */
const LOOKS = 10;
const LOOK_MS = 100;
/** How long a page may take to draw a field anew. */
const DRAW_MS = 50;
/** How long a page may take to tell what a field holds. */
const ANSWER_MS = 1000;

const notKept = (text: string) =>
  `填的「${cutText(text, 40)}」没有照样留下：那一栏可能有规定的写法或长度，或者填完还要按回车、选一项才算。请看它现在的内容。`;

/** Types like a person: with keys, and staying in the field until the next step leads elsewhere. */
export class Typing {
  /** The texts whose fields she hadn't left at the last look: one, and what she has typed since. */
  readonly #entries: { text: string; watched: JSHandle<ReturnType<typeof watch>> }[] = [];

  /** Replaces what stands in a field, or chooses from a list. */
  async enter(thing: Locator, text: string, limits: Limits) {
    const field = await fieldIn(thing, limits);
    const type = await field.evaluate((element) => (element as HTMLInputElement).type ?? '', undefined, limits);
    if (type.startsWith('select')) {
      await field.focus(limits);
      return void (await field.selectOption(text, limits));
    }
    const isLine = LINE.test(type);
    const isText = isLine || (await matches(field, TEXTS, limits));
    const isList = isText ? !(await field.isEditable(limits)) : await matches(field, DRAWN_LISTS, limits);
    if (isList && (await choose(field, text, limits))) return;
    if (await matches(field, '[role=slider]:not(input)', limits)) return slide(field, text, limits);

    const value = inForm(type, text);
    const watched = await field.evaluateHandle(watch, undefined, limits);
    // Many open their suggestions only at a press. In a longer text, there may be links.
    if (isLine) await press(field, { ...limits, timeout: PRESS_MS }).catch(() => {});
    if (isText) await typeKeys(field, isLine ? value.replace(/\s*\n\s*/g, ' ') : value, isLine, limits);
    else await field.fill(value, limits);
    if (isLine && value && (await hasLost(field, value, limits))) await typeKeys(field, value, false, limits);
    this.#entries.push({ text: value, watched });
  }

  /** Enter hands her words over to the page, which often empties the field for the next ones. */
  handOver() {
    this.#entries.length = 0;
  }

  /** What a page hasn't kept of her texts. To be asked after each step, since many decide when the field is left. */
  async news(): Promise<string[]> {
    const entries = this.#entries.splice(0);
    const latest = entries.at(-1);
    const news: string[] = [];
    for (const entry of entries) {
      const answer = entry.watched.evaluate((look, hasPressed) => look(hasPressed), entry === latest);
      const found = await within(ANSWER_MS, answer, null);
      // She may have typed into the same field once more.
      if (!found || (found.isInside && entry !== latest)) continue;
      if (found.isInside) this.#entries.push(entry);
      const words = found.before ?? entry.text;
      // Lists show beside the field what was chosen there.
      if (![found.value, found.shown].some((each) => isKept(words, each))) news.push(notKept(entry.text));
    }
    return news;
  }
}

const matches = (thing: Locator, selector: string, limits: Limits) =>
  thing.evaluate((element, each) => element.matches(each), selector, limits);

/** The field that is meant: a thing may be the box around one. */
async function fieldIn(thing: Locator, limits: Limits): Promise<Locator> {
  if (await matches(thing, FIELDS, limits)) return thing;
  const inner = thing.locator(FIELDS).filter({ visible: true });
  return (await inner.count()) === 1 ? inner : thing;
}

/** Types in place of all that a field holds. Editors add brackets and blanks to keys, so they get the text at once. */
async function typeKeys(field: Locator, text: string, isLine: boolean, limits: Limits) {
  const { keyboard } = field.page();
  await field.selectText(limits);
  // Some editors have only a part of a long text in the page. A page may also have moved the cursor to another text.
  if (!isLine && (await field.evaluate(hasCursor, undefined, limits))) await keyboard.press('ControlOrMeta+A');
  if (!text) return keyboard.press('Delete');
  const hasKeys = isLine && text.length <= MAX_KEYS;
  for (const part of hasKeys ? text.match(/[ -~]+|[^ -~]+/g)! : [text]) {
    limits.signal.throwIfAborted();
    if (hasKeys && /^[ -~]/.test(part)) await keyboard.type(part);
    else {
      await keyboard.insertText(part);
      // Many pages look at a field whenever a key is let go. Input methods give them one, too.
      await keyboard.press('Shift');
    }
  }
}

/** Runs in the page. */
const hasCursor = (field: Element) => field.contains((field.getRootNode() as Document | ShadowRoot).activeElement);

/** Whether keys are missing. Some pages draw their fields anew a moment after each key, without those since. */
async function hasLost(field: Locator, text: string, limits: Limits): Promise<boolean> {
  await wait(DRAW_MS, undefined, { signal: limits.signal });
  const look = (element: Element) => {
    const isInside = (element.getRootNode() as Document | ShadowRoot).activeElement === element;
    return isInside ? (element as HTMLInputElement).value : '';
  };
  const value = await field.evaluate(look, undefined, limits).catch(() => '');
  return value !== '' && !isKept(text, value);
}

/** Moves a slider that a page has drawn, with the keys, until it has come to a value. */
async function slide(slider: Locator, text: string, limits: Limits) {
  const target = Number(inForm('range', text));
  const place = async () => Number(await slider.getAttribute('aria-valuenow', limits));
  await slider.focus(limits);
  let now = await place();
  const key = now < target ? 'ArrowRight' : 'ArrowLeft';
  while (key === 'ArrowRight' ? now < target : now > target) {
    limits.signal.throwIfAborted();
    await slider.page().keyboard.press(key);
    const next = await place();
    if (next === now) throw new Refused(409, 'NOT_DONE', `没有做成：滑块停在 ${now}，不再动了。`);
    now = next;
  }
}

/** The text in the form that a field takes. */
function inForm(type: string, text: string): string {
  const value = inFormOf(type, text);
  if (value !== null) return value;
  throw new Refused(409, 'NOT_DONE', `没有做成：这一项要写成 ${exampleFor(type)} 这样。`);
}

/**
 * Chooses from the list that a page draws once its field is pressed. Returns false if the field takes words after that
 * press.
 */
async function choose(field: Locator, text: string, limits: Limits): Promise<boolean> {
  // Where the list was open, the first press closes it.
  for (const _ of ['open', 'open again']) {
    const before = await field.evaluateHandle(findWords, { text }, limits);
    await press(field, limits);
    // To the library, a box that opens a list is editable, too.
    if ((await matches(field, FIELDS, limits)) && (await field.isEditable(limits).catch(() => false))) return false;
    for (let look = 0; look < LOOKS; look++) {
      await wait(LOOK_MS, undefined, { signal: limits.signal });
      const found = await field.evaluateHandle(findWords, { text, before }, limits);
      const option = (await found.getProperty('0')).asElement();
      if (!option) continue;
      await option.click(limits);
      return true;
    }
  }
  throw new Refused(
    409,
    'NOT_DONE',
    '没有做成：这一项不能打字，也没有出现这个选项。先点它，再看有什么可选，有的选项要先展开上一级。',
  );
}

/**
 * Finds where exactly these words show now, and didn't `before`. For screen readers, some lists have their options twice,
 * once in a box without any size. Runs in the page.
 */
function findWords(field: Element, { text, before = [] }: { text: string; before?: Element[] }): Element[] {
  return [...field.ownerDocument.querySelectorAll('body *')].filter(
    (each) =>
      each.childElementCount === 0 &&
      each.textContent!.trim() === text.trim() &&
      each.checkVisibility({ visibilityProperty: true }) &&
      each.getBoundingClientRect().width * each.getBoundingClientRect().height > 0 &&
      !before.includes(each),
  );
}

interface FieldState {
  /** Whether she is still in the field. */
  isInside: boolean;
  /** What the field held at the last look, if there was one. */
  before: string | undefined;
  value: string;
  /** All that shows in the field's place. */
  shown: string;
}

/**
 * Watches a field into which she is about to type. Returns what looks at it, and gives null once that tells nothing of
 * her words. Runs in the page.
 */
function watch(element: Element) {
  const field = element as HTMLInputElement;

  /** All that shows in the field's place, such as what was chosen for the words. */
  function shown(): string {
    let box: HTMLElement = field;
    while (box.parentElement?.querySelectorAll('input').length === 1 && box.parentElement.clientHeight <= 100)
      box = box.parentElement;
    return box.innerText;
  }

  const shownFirst = shown();
  let latest: { value: string; shown: string } | undefined;
  let left: string | undefined;
  // When the press that leaves the field comes to its end, it may send the form and empty it.
  const note = () => (left = field.value);
  field.addEventListener('blur', () => window.addEventListener('mouseup', note, { capture: true, once: true }));

  return (hasPressed: boolean): FieldState | null => {
    const isInside = (field.getRootNode() as Document | ShadowRoot).activeElement === field;
    const before = latest;
    latest = { value: field.value, shown: shown() };
    // Editors have no value, or the number of a list's item.
    if (!field.isConnected || typeof field.value !== 'string') return null;
    // A code has a box for each letter or a few, and has gone on to the next. Otherwise, the rest went astray.
    const isFull = field.value.length <= 1 || field.value.length === field.maxLength;
    if (!before && !isInside) return isFull ? null : { isInside, before: undefined, ...latest };
    if (!isInside && ![before!.shown, shownFirst].includes(latest.shown)) return null;
    return {
      isInside,
      before: before?.value,
      ...latest,
      ...(!isInside && hasPressed && left !== undefined && { value: left }),
    };
  };
}

/** Whether a field still holds the words, however the page has set them. */
function isKept(words: string, value: string): boolean {
  const bare = (text: string) =>
    text
      .normalize('NFKC')
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]/gu, '');
  return bare(value).includes(bare(words)) || (value !== '' && Number(value) === Number(words));
}
