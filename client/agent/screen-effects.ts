/** Whether what the persona does on the phone's screen has any effect there, which models often don't notice. */

/** What she sees when she looks at the screen. */
export interface Look {
  /** The texts that stand there. */
  words: string;
  /** A small picture: red, green, blue and opacity of each cell. Empty when there is none. */
  colours: Uint8ClampedArray;
}

/** Two pictures of the same thing differ by less, since they are compressed. */
const NOISE = 4;
/** What changes on a smaller part of the screen may be the effect of a touch, or just a clock. */
const LITTLE = 1 / 50;

export class ScreenEffects {
  /** Names what she has seen last. What looks the same has the same name. */
  shown = -1;
  /** How many touches have lately brought nothing that she hadn't seen before. A small change makes up for one of them. */
  vainTouches = 0;
  #isTouched = false;
  #last: Look | null = null;
  readonly #known: Look[] = [];
  /** To which of them she has gone back since there was something new. To find her way, she may do so once. */
  readonly #revisited = new Set<number>();
  /** The cells that change from look to look while all others stay, such as those of a clock. */
  readonly #restless = new Set<number>();

  noteTouch() {
    this.#isTouched = true;
  }

  noteLook(look: Look) {
    const changes = this.#known.map((known) => this.#changeBetween(known, look));
    const change = Math.min(1, ...changes);
    const isElsewhere = (changes[this.shown] ?? 0) > LITTLE;
    // Games have the same few words all the time, so words alone name the latest picture that has them.
    this.shown = change === 0 ? changes.lastIndexOf(0) : this.#known.push(look) - 1;
    if (change > LITTLE) {
      this.vainTouches = 0;
      this.#revisited.clear();
    } else if (change > 0) this.vainTouches = Math.max(0, this.vainTouches - 1);
    else if (isElsewhere && !this.#revisited.has(this.shown)) this.#revisited.add(this.shown);
    else if (this.#isTouched) this.vainTouches += 1;
    this.#isTouched = false;

    if (change > 0) this.#restless.clear();
    const changed = this.#last ? changedCells(this.#last, look) : [];
    if (shareOf(changed, look) <= LITTLE) for (const cell of changed) this.#restless.add(cell);
    if (look.colours.length > 0) this.#last = look;
  }

  /** Which part of the screen has changed, from 0 to 1. */
  #changeBetween(before: Look, now: Look): number {
    if (withoutNumbers(before) !== withoutNumbers(now)) return 1;
    if (now.colours.length > before.colours.length) return 1;
    const cells = changedCells(before, now).filter((cell) => !this.#restless.has(cell));
    // She may be counting something up, which looks like a clock.
    return Math.max(shareOf(cells, now), before.words === now.words ? 0 : LITTLE);
  }
}

function changedCells(before: Look, { colours }: Look): number[] {
  const differs = (at: number) => Math.abs(colours[at]! - before.colours[at]!) > NOISE;
  const cells: number[] = [];
  for (let at = 0; at < colours.length; at += 4)
    if (differs(at) || differs(at + 1) || differs(at + 2)) cells.push(at / 4);
  return cells;
}

const shareOf = (cells: readonly number[], { colours }: Look) => cells.length / (colours.length / 4 || 1);

const withoutNumbers = ({ words }: Look) => words.replace(/\d+/g, '0');
