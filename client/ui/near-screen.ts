/** Lazy rendering for long lists: a row is completed when it is scrolled near the screen. */

const VISIBILITY_EVENT = 'contentvisibilityautostatechange';

/**
 * Whether the browser tells when an element comes near the screen. In older browsers, every row must be complete from
 * the start.
 */
export const supportsVisibilityEvents = `on${VISIBILITY_EVENT}` in HTMLElement.prototype;

/** Calls back when an element in `box` comes near the screen. Its style must be `content-visibility: auto`. */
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
