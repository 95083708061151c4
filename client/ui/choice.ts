/**
 * Several buttons of which one is chosen. In some bars of a narrow page, the pill behind it is an element of its own, the
 * thumb, which glides from one button to the next.
 */

/** Marks the chosen button, for screen readers too, and moves the thumb of its bar there. */
export function markChosen(
  buttons: Iterable<HTMLElement>,
  isChosen: (button: HTMLElement) => boolean,
  className = 'is-active',
) {
  const bars = new Set<Element>();
  for (const button of buttons) {
    button.classList.toggle(className, isChosen(button));
    button[button.getAttribute('role') === 'tab' ? 'ariaSelected' : 'ariaPressed'] = String(isChosen(button));
    bars.add(button.parentElement!);
  }
  for (const bar of bars) if (thumbOf(bar)) placeSoon(bar);
}

const thumbOf = (bar: Element) => bar.querySelector<HTMLElement>(':scope > .mm-seg-thumb');

// The browser calls this after its next layout when a bar was observed anew, has appeared, or has changed its size, for
// instance because a font has arrived. Measuring then costs no layout of its own.
const sizes = new ResizeObserver((changes) => {
  for (const { target } of changes) placeThumb(target);
});

export function startThumbs() {
  for (const thumb of document.querySelectorAll('.mm-seg-thumb')) placeSoon(thumb.parentElement!);
}

function placeSoon(bar: Element) {
  sizes.unobserve(bar);
  sizes.observe(bar);
}

/** Without `has-thumb` the button has its own background. */
function placeThumb(bar: Element) {
  const button = bar.querySelector<HTMLElement>(':scope > :is(.active, .is-active, .tab-active)');
  const { offsetLeft = 0, offsetTop = 0, offsetWidth = 0, offsetHeight = 0 } = button ?? {};
  Object.assign(thumbOf(bar)!.style, {
    transform: `translate(${offsetLeft}px, ${offsetTop}px)`,
    width: `${offsetWidth}px`,
    height: `${offsetHeight}px`,
  });
  // This comes last, so that a thumb appears in its place instead of gliding there.
  bar.classList.toggle('has-thumb', offsetWidth > 0);
}

/** Lets the thumb of a bar that appears start where that of an equal bar was, on the page before. */
export function continueThumb(bar: Element, before: Element) {
  bar.classList.add('has-thumb');
  thumbOf(bar)!.style.cssText = thumbOf(before)!.style.cssText;
  // The browser has to see the thumb there before it moves on.
  bar.getBoundingClientRect();
}
