/** The market's cards. A store may have thousands: only those near the screen are there. */
import { supportsVisibilityEvents, whenNearScreen } from '../../../ui/near-screen.ts';
import { html, nothing, repeat } from '../../../ui/template.ts';
import type { MarketEntry } from '../catalog/entry.ts';
import type { InstalledMods } from '../installed.ts';
import { marketCard } from './card.ts';

/** Whole rows, of up to four cards. */
const BLOCK_SIZE = 24;

const nearBlocks = new Set<string>();
/** Those that have been near since the list was last filtered: a block keeps its height while the user scrolls. */
let drawnBlocks = new Set<string>();

/** `changed` is called when more cards are to be drawn. */
export function watchGrid(list: HTMLElement, changed: () => void) {
  const nameOf = (block: Element) => (block as HTMLElement).dataset.block!;
  whenNearScreen(
    list,
    (block) => {
      nearBlocks.add(nameOf(block));
      drawnBlocks.add(nameOf(block));
      changed();
    },
    (block) => nearBlocks.delete(nameOf(block)),
  );
}

/** To be called before the list is filtered anew. */
export const resetGrid = () => void (drawnBlocks = new Set(nearBlocks));

export function cardGrid(section: string, entries: readonly MarketEntry[], installed: InstalledMods) {
  return Array.from({ length: Math.ceil(entries.length / BLOCK_SIZE) }, (_, at) => {
    const name = `${section}${at}`;
    const isDrawn = at === 0 || drawnBlocks.has(name) || !supportsVisibilityEvents;
    const cards = () =>
      repeat(
        entries.slice(at * BLOCK_SIZE, (at + 1) * BLOCK_SIZE),
        ({ id }) => id,
        (entry) => marketCard(entry, installed),
      );
    return html`<div class="mod-grid market-block" data-block=${name}>${isDrawn ? cards() : nothing}</div>`;
  });
}
