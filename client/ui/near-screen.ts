/** Long lists: what an element needs to be looked at, it gets when it comes near the screen. */

const COMES_NEAR = 'contentvisibilityautostatechange';

/** Older browsers don't tell, and there every element is complete at once. */
export const tellsWhatIsNear = `on${COMES_NEAR}` in HTMLElement.prototype;

/** For elements in `box` whose style is `content-visibility: auto`. */
export function whenNearScreen(box: HTMLElement, arrived: (element: Element) => void) {
  box.addEventListener(
    COMES_NEAR,
    (event) => {
      if (!(event as Event & { skipped: boolean }).skipped) arrived(event.target as Element);
    },
    true,
  );
}
