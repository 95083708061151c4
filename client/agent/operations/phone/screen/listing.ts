/** Writes down the phone's screen for the model: its controls with their places, and among them what is to be read. */
import { cutEnd } from '../../../../base/text.ts';
import { screenSize } from './coordinates.ts';
import { describeNode, MAX_NUMBERED, type ScreenItem } from './nodes.ts';

const MAX_TEXTS = 60;
const MAX_LENGTH = 300;
/** What lies no further above or below, in the screen's own pixels, is read together. */
const HALF_ROW = 80;
/** Centred texts may be off by as much. */
const CENTRED = 10;

/** A control with its words, or texts that stand together. */
interface Entry {
  first: ScreenItem;
  words: string[];
}

/** The screen's lines, in the phone's order. `bullet`: what begins the line of a control, by its number. */
export function listScreen(items: readonly ScreenItem[], maxControls: number, bullet: (number: number) => string) {
  const sharedIds = idsOfSeveral(items);
  const middle = middleOf(items);
  const lines: string[] = [];
  let [controls, texts, leftOut] = [0, 0, 0];
  for (const { first, words } of entriesOf(items, middle)) {
    if (!first.isControl) {
      // In a talk, the user's own words stand on the right.
      const side = first.x > middle + CENTRED ? '（右）' : '';
      texts += words.length;
      if (texts > MAX_TEXTS) leftOut += words.length;
      else lines.push(words.map((text) => `“${shown(text)}”`).join(' ') + side);
    } else if (++controls <= maxControls) {
      const id = sharedIds.has(first.id) ? '' : first.id;
      // What a field is for, before what is written in it.
      if (first.isField && first.description) lines.push(`“${shown(first.description)}”`);
      lines.push(bullet(controls) + describeNode({ ...first, id, label: shown(words.join(' ') || first.label) }));
    }
  }
  if (leftOut > 0) lines.push(`…还有 ${leftOut} 处文字没列出。`);
  return lines;
}

/** The list for a picture whose dots have the same numbers. */
export const formatNodeListForModel = (items: readonly ScreenItem[]): string =>
  listScreen(items, MAX_NUMBERED, (number) => `#${number} `).join('\n');

/** Half of the screen's width; infinite while that isn't known, or the phone has been turned since. */
function middleOf(items: readonly ScreenItem[]): number {
  const width = screenSize?.width ?? 0;
  return items.every(({ x }) => x <= width) ? width / 2 : Infinity;
}

/** The rows of a list mostly share one id, by which only the first of them can be pressed. */
function idsOfSeveral(items: readonly ScreenItem[]): Set<string> {
  const ids = items.filter(({ isControl }) => isControl).map(({ id }) => id);
  return new Set(ids.filter((id, at) => ids.indexOf(id) < at));
}

/** Apps mostly give a row no name. The texts in it follow it, and say what it is. */
function entriesOf(items: readonly ScreenItem[], middle: number): Entry[] {
  const entries: Entry[] = [];
  for (const item of items) {
    const { isControl, words, x, y } = item;
    if (!isControl && (!words || x < 0 || y < 0)) continue;
    const beside = isControl ? [] : entries.filter(({ first }) => Math.abs(y - first.y) <= HALF_ROW);
    const row = beside.findLast(({ first }) => first.isControl && !first.words && reaches(first, x, middle));
    // Android often says a control's words again for the texts in it.
    if (!row && beside.some(({ first }) => first.isControl && first.words.includes(words))) continue;

    const textBefore = beside.find((entry) => entry === entries.at(-1) && !entry.first.isControl);
    const around = row ?? textBefore;
    if (!around) entries.push({ first: item, words: words ? [words] : [] });
    else if (!around.words.includes(words)) around.words.push(words);
  }
  return entries;
}

/** Whether a control may be as wide as that: it ends at the screen's edge at the latest. */
const reaches = (control: ScreenItem, x: number, middle: number) =>
  Math.abs(x - control.x) < Math.min(control.x, 2 * middle - control.x);

/** An app's words, which can't pass for the place of a control. */
const shown = (words: string) => cutEnd(words, MAX_LENGTH).replace(/\((-?\d+,-?\d+)\)/g, '（$1）');
