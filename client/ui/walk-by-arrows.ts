const STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

/** In an open list, the arrows walk from entry to entry and round its ends. Says whether the key was one of them. */
export function walkByArrows({ key, target }: KeyboardEvent, entries: readonly HTMLElement[]): boolean {
  const step = STEPS[key];
  if (!step) return false;
  entries.at((entries.indexOf(target as HTMLElement) + step) % entries.length)?.focus();
  return true;
}
