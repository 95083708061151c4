/** Lazy rendering for long lists: a row is completed when it is scrolled near the screen. */

const VISIBILITY_EVENT = 'contentvisibilityautostatechange';

/** Older browsers lack the event. There, every row must be complete from the start. */
export const supportsVisibilityEvents = `on${VISIBILITY_EVENT}` in HTMLElement.prototype;

/** For elements in `box` whose style is `content-visibility: auto`. */
export function whenNearScreen(
  box: HTMLElement,
  arrived: (element: Element) => void,
  left?: (element: Element) => void,
) {
  box.addEventListener(
    VISIBILITY_EVENT,
    (event) => {
      const { skipped, target } = event as Event & { skipped: boolean };
      (skipped ? left : arrived)?.(target as Element);
    },
    true,
  );
}
