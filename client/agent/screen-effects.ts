/** Whether what the persona does on the phone's screen has any effect there, which models often don't notice. */

/** What she has looked at: the colours of a small picture, or the texts on the screen where there is no picture. */
export type Look = Uint8ClampedArray | string;

/** Two pictures of the same thing differ by less, since they are compressed. */
const NOISE = 4;
/** What changes on a smaller part of the screen may be the effect of a touch, or just a clock. */
const LITTLE = 1 / 50;

export class ScreenEffects {
  /** Names what she has seen last. What looks the same has the same name. */
  shown = -1;
  /** How many touches in a row have brought nothing that she hadn't seen before. */
  vainTouches = 0;
  #isTouched = false;
  readonly #known: Look[] = [];

  noteTouch() {
    this.#isTouched = true;
  }

  noteLook(look: Look) {
    const changes = this.#known.map((known) => changeBetween(known, look));
    const change = Math.min(1, ...changes);
    if (change > LITTLE) this.vainTouches = 0;
    else if (change === 0 && this.#isTouched) this.vainTouches += 1;
    this.#isTouched = false;
    this.shown = change === 0 ? changes.indexOf(0) : this.#known.push(look) - 1;
  }
}

/** Which part of the screen has changed, from 0 to 1. Of texts, only their numbers may change a little. */
function changeBetween(before: Look, now: Look): number {
  if (typeof before === 'string' || typeof now === 'string') {
    if (before === now) return 0;
    return withoutNumbers(before) === withoutNumbers(now) ? LITTLE : 1;
  }
  const changed = now.filter((colour, at) => Math.abs(colour - before[at]!) > NOISE);
  return changed.length / now.length;
}

const withoutNumbers = (look: Look) => (typeof look === 'string' ? look.replace(/\d+/g, '0') : look);
