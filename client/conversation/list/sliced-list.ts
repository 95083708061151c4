/** How both lists of conversations draw: only while they are shown, a screenful at once, and the rest in slices. */
import { changes } from '../../state/changes.ts';
import { lastWordsArrived } from './last-words.ts';

/**
 * The number of rows that are drawn at once, as many as a tall screen shows. The others follow in slices, so that the
 * page can react meanwhile.
 */
const FIRST_ROWS = 20;
const SLICE_ROWS = 200;

interface Rows {
  /** Whether the list may be drawn now: the user has it before them, and no finger on it. */
  mayDraw(): boolean;
  /** Draws the list with at most so many rows, and returns whether these are all. */
  drawRows(maxRows: number): boolean;
}

export function slicedList({ mayDraw, drawRows }: Rows) {
  let nextFrame = 0;
  let maxRows = FIRST_ROWS;
  let isSliceAwaited = false;

  const drawSoon = () => void (nextFrame ||= requestAnimationFrame(drawNow));

  function drawNow() {
    cancelAnimationFrame(nextFrame);
    nextFrame = 0;
    if (mayDraw() && !drawRows(maxRows)) drawNextSlice();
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
      for (const change of [changes.conversations, changes.cards, changes.view, lastWordsArrived]) change.add(drawSoon);
      drawNow();
    },
  };
}
