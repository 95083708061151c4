/**
 * Tells whether a control is still the one that was read before. A list gets new rows, and most rows have no name of their
 * own, or buttons that are all called the same. So the texts around tell them apart.
 */
import type { ScreenItem } from './nodes.ts';
import { itemsAt, type Place, REACH_PX } from './targets.ts';

/** What was on the screen, and what is there now. */
export interface Change {
  before: readonly ScreenItem[];
  now: readonly ScreenItem[];
  /** Whether the page never rests: one of the texts that tell a control may then be a new one, as in a busy talk's row. */
  isRestless?: boolean;
}

/** How many texts around a control tell it from others. */
const NEIGHBOURS = 2;

/** What stays of a text while clocks, countdowns and prices run on. */
const lastingPart = (text: string) => text.replace(/[\d\s\p{P}\p{Sm}\p{Sc}]+/gu, '');

/** A number as long as that of a phone doesn't run on: it is somebody's name. */
const LONG_NUMBER = /\d(?:[\s-]?\d){6,}/g;
const nameIn = (text: string) => [lastingPart(text), ...(text.match(LONG_NUMBER) ?? [])].join(' ');

/** What something costs, as it stands on a thing or in it. */
const SUM = /\p{Sc}\s*\d[\d.,]*|(?<![\d.,])\d[\d.,]*\s*万?元/gu;
const sumsAt = (place: Place, items: readonly ScreenItem[]) =>
  itemsAt(place, items)
    .flatMap(({ label }) => label.match(SUM) ?? [])
    .sort()
    .join();

const textsOf = (items: readonly ScreenItem[], essenceOf = lastingPart) =>
  items.filter(({ isControl, label }) => !isControl && essenceOf(label) !== '');

/**
 * Whether most of the texts are still there. Some come and go with the keyboard, or with a new message, while a few such as
 * "昨天" stand in every talk.
 */
export function isSamePage({ before, now }: Change): boolean {
  const [old, current] = [before, now].map((items) => new Set(textsOf(items).map(({ label }) => lastingPart(label))));
  const fewest = Math.min(old!.size, current!.size);
  const common = [...old!].filter((text) => current!.has(text)).length;
  return fewest === 0 ? old!.size === current!.size : common > (fewest * 2) / 3;
}

export function isSameThing(thing: ScreenItem, found: ScreenItem, change: Change): boolean {
  if (thing.id !== found.id || thing.isField !== found.isField) return false;
  // A switch that has been turned meanwhile would be turned back.
  if (!thing.isField && stateOf(thing, change.before) !== stateOf(found, change.now)) return false;
  // What a field holds doesn't tell it from others.
  if (!thing.isField && compare(thing, found, change) !== 'same') return false;
  // Nobody pays a sum that they haven't read.
  if (!thing.isField && sumsAt(thing, change.before) !== sumsAt(found, change.now)) return false;
  const isNamed = thing.isField || thing.label !== thing.id;
  // With each digit that is dialled, a phone shows other contacts above the keys.
  const isKey = isNamed && !thing.isField && lastingPart(thing.label) === '';
  if (!isKey && !change.isRestless && !isSamePage(change)) return false;
  const isAlike = ({ isControl, isField, label, id }: ScreenItem) =>
    isControl && id === thing.id && (thing.isField ? isField : label === thing.label);
  if (isNamed && [change.before, change.now].every((items) => items.filter(isAlike).length <= 1)) return true;

  const now = textsOf(change.now, nameIn);
  const around = textsOf(change.before, nameIn)
    .sort((a, b) => distance(a, thing) - distance(b, thing))
    .slice(0, NEIGHBOURS)
    .map((text) => {
      const there = itemsAt(text, now);
      return compare(text, there.find(({ label }) => label === text.label) ?? there[0], change);
    });
  const others = around.filter((each) => each !== 'same');
  return !others.includes('moved') && others.length <= (change.isRestless ? 1 : 0);
}

/** Whether the switch there is on. In a list, it is a part of the row that is pressed. */
const stateOf = ({ y }: Place, items: readonly ScreenItem[]) =>
  items
    .filter((item) => !item.isField && Math.abs(item.y - y) <= REACH_PX)
    .map(({ words }) => /(?:已打开|已关闭)$/.exec(words)?.[0] ?? '')
    .join('');

/** A row is much wider than high, so what stands beside a control belongs to it rather than what stands below. */
const distance = (a: Place, b: Place) => Math.abs(a.x - b.x) / 4 + Math.abs(a.y - b.y);

/** What has become of an item at its place. A number that isn't the same may have run on, or come from another row. */
function compare(item: ScreenItem, found: ScreenItem | undefined, { before, now }: Change): 'same' | 'moved' | 'other' {
  if (item.label === found?.label) return 'same';
  const has = (items: readonly ScreenItem[], label?: string) => items.some((each) => each.label === label);
  if (has(now, item.label) || has(before, found?.label)) return 'moved';
  return found && nameIn(item.label) === nameIn(found.label) ? 'same' : 'other';
}
