/**
 * What a service isn't asked with, because it has refused that. With each message half of it comes back, since mostly a
 * single thing was refused, or it was chance. Only what is refused again on its own stays out until the page is loaded anew.
 */
import type { ChatMessage } from '../state/records.ts';

export type Refusal = 'content' | 'length';

/** What a request may go without: a message, or a row of the memory. */
export type Said = ChatMessage | string;

/** What a request goes without, and why. */
export type LeftOut = ReadonlyMap<Said, Refusal>;

/** A request that goes without something, and what its answer shows. */
export interface Attempt {
  leftOut: LeftOut;
  /** Whether the request may also go out in other forms. Else it is only asked whether what it lacks was the cause. */
  mayGuess: boolean;
  learn(): void;
}

/** What one service goes without. */
export class Withheld {
  readonly leftOut = new Map<Said, Refusal>();
  /** Those of it that are to come back, in the parts that do so together. */
  private parts: (readonly Said[])[] = [];

  /**
   * How to ask: with one part more. If that is refused, with the others in its place, since it is mostly one thing that a
   * service refuses; else as before. `said` gives all that the request could hold.
   */
  nextAttempts(said: () => readonly Said[]): Attempt[] {
    const asBefore = { leftOut: this.leftOut, mayGuess: true, learn: () => {} };
    const there = new Set(this.parts.length > 0 ? said() : []);
    const [part, ...others] = this.parts.filter((one) => one.some((each) => there.has(each)));
    if (!part) return [asBefore];
    const rest = others.flat();
    if (rest.length === 0 && part.length > 1) {
      // The others have come back, so what was refused is in this part.
      this.divide(part);
      return this.nextAttempts(said);
    }
    const learnRefused = () => {
      this.divide(part);
      this.release(rest);
    };
    return [
      { leftOut: this.without(part), mayGuess: false, learn: () => this.release(part) },
      ...(rest.length > 0 ? [{ leftOut: this.without(rest), mayGuess: false, learn: learnRefused }] : []),
      { ...asBefore, learn: () => this.divide(part) },
    ];
  }

  add(said: readonly Said[], refusal: Refusal) {
    const news = said.filter((one) => !this.leftOut.has(one));
    for (const one of news) this.leftOut.set(one, refusal);
    const returning = new Set([...this.parts.flat(), ...news]);
    this.parts = partsOf([...this.leftOut.keys()].filter((one) => returning.has(one)));
  }

  release(said: readonly Said[]) {
    for (const one of said) this.leftOut.delete(one);
    this.parts = this.parts.map((part) => part.filter((one) => this.leftOut.has(one))).filter(isFilled);
  }

  /** A part was refused again. A single thing stays out then. */
  private divide(part: readonly Said[]) {
    // Another request may have brought back some of it meanwhile.
    const left = part.filter((one) => this.leftOut.has(one));
    this.parts = this.parts.filter((other) => !other.some((one) => left.includes(one)));
    if (left.length > 1) this.parts.push(...partsOf(left));
  }

  /** Whether something doesn't come back any more. */
  staysOut(one: Said): boolean {
    return this.leftOut.has(one) && !this.parts.some((part) => part.includes(one));
  }

  private without(back: readonly Said[]): LeftOut {
    return new Map([...this.leftOut].filter(([one]) => !back.includes(one)));
  }
}

const isFilled = ({ length }: readonly unknown[]) => length > 0;

/** The parts in which something comes back: its halves, the newer first, but never messages with rows of the memory. */
function partsOf(said: readonly Said[]): (readonly Said[])[] {
  const rows = said.filter((one) => typeof one === 'string');
  if (rows.length > 0 && rows.length < said.length)
    return [said.filter((one) => typeof one !== 'string'), ...partsOf(rows)];
  const middle = Math.ceil(said.length / 2);
  return [said.slice(middle), said.slice(0, middle)].filter(isFilled);
}

const services = new Map<string, Withheld>();

export function withheldFrom(service: string): Withheld {
  const known = services.get(service) ?? new Withheld();
  services.set(service, known);
  return known;
}

/** Whether a service is asked without a message, because it has refused that. */
export const isWithheld = (message: ChatMessage, service: string): boolean =>
  withheldFrom(service).leftOut.has(message);

/** Whether a service has refused a message once more on its own. */
export const staysOut = (message: ChatMessage, service: string): boolean => withheldFrom(service).staysOut(message);

/** A row without its number, which changes with those before it. */
const keyOf = (row: string) => row.replace(/^\d+\. /, '');
const isHeading = (row: string) => /^(?:#|$)/.test(row);

/** The memories in a prompt, each of which stands in a row of its own. */
export const rowsOf = (memory: string): string[] =>
  memory
    .split('\n')
    .filter((row) => !isHeading(row))
    .map(keyOf);

/** The memory in a prompt without the rows that are left out; empty when nothing is left. */
export function memoryWithout(memory: string, leftOut: LeftOut = new Map()): string {
  const rows = memory.split('\n').filter((row) => !leftOut.has(keyOf(row)));
  return rows.every(isHeading) ? '' : rows.join('\n');
}
