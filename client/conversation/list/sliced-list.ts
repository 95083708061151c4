/** How both lists of conversations draw: a screenful at once, the rest in slices, and rows when they come into sight. */
import { changes } from '../../state/changes.ts';
import { supportsVisibilityEvents, whenNearScreen } from '../../ui/near-screen.ts';

/**
 * The number of rows that are drawn at once, as many as a tall screen shows. The others follow in slices, so that the
 * page can react meanwhile.
 */
const FIRST_ROWS = 20;
const SLICE_ROWS = 200;

/**
 * Conversations whose rows have been near the screen. Any other row has only its title, for the browser's own search.
 * Right after the start, no row has more: the first date alone costs more than all titles.
 */
const rowsSeen = new Set<string>();

export const isRowComplete = (id: string) => !supportsVisibilityEvents || rowsSeen.has(id);

interface Rows {
  /** Whether the user has the list before them. It isn't drawn otherwise. */
  isShown(): boolean;
  /** Draws the list with at most so many rows, and returns whether these are all. */
  drawRows(maxRows: number): boolean;
}

/** The drawing of the list in `box`, whose rows have `data-conv-id`. */
export function slicedList(box: HTMLElement, { isShown, drawRows }: Rows) {
  let nextFrame = 0;
  let maxRows = FIRST_ROWS;
  let isSliceAwaited = false;

  const drawSoon = () => void (nextFrame ||= requestAnimationFrame(drawNow));

  function drawNow() {
    cancelAnimationFrame(nextFrame);
    nextFrame = 0;
    if (isShown() && !drawRows(maxRows)) drawNextSlice();
  }

  /** Draws more rows after the browser has painted the first ones. */
  function drawNextSlice() {
    if (isSliceAwaited) return;
    isSliceAwaited = true;
    requestAnimationFrame(() =>
      setTimeout(() => {
        isSliceAwaited = false;
        // While the page is still hidden, more rows would only delay it.
        if ('uiBoot' in document.documentElement.dataset) return drawNextSlice();
        maxRows += SLICE_ROWS;
        drawNow();
      }),
    );
  }

  return {
    drawSoon,
    drawNow,
    /** Draws another choice of rows, again from a screenful on. */
    drawAnew() {
      maxRows = FIRST_ROWS;
      drawNow();
    },
    /** Draws the list now, and whenever something in it has changed. */
    start() {
      whenNearScreen(box, (row) => {
        const id = (row as HTMLElement).dataset.convId!;
        if (rowsSeen.has(id)) return;
        rowsSeen.add(id);
        drawSoon();
      });
      for (const change of [changes.conversations, changes.cards, changes.view]) change.add(drawSoon);
      drawNow();
    },
  };
}
