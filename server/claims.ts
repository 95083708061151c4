/** Has one of several open pages do what should be done only once. */
export class Claims {
  readonly #holdsMs: number;
  readonly #now: () => number;
  readonly #claims = new Map<string, { page: string; until: number }>();

  /** `holdsMs`: how long a page may take. If it dies over it, another one may begin after this time. */
  constructor(holdsMs: number, now = Date.now) {
    this.#holdsMs = holdsMs;
    this.#now = now;
  }

  /** For how long the page has it for itself; 0 when another one does. */
  take(page: string, ...what: readonly unknown[]): number {
    for (const [claim, { until }] of this.#claims) if (until <= this.#now()) this.#claims.delete(claim);
    const claim = JSON.stringify(what);
    // A page asks again when the answer hasn't reached it.
    if ((this.#claims.get(claim)?.page ?? page) !== page) return 0;
    this.#claims.set(claim, { page, until: this.#now() + this.#holdsMs });
    return this.#holdsMs;
  }
}
