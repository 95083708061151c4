/** Where the download panel stands, so that the user reaches all that lies around and below it. */
import { changes } from '../../../state/changes.ts';
import { view } from '../../../state/view.ts';

/** In px. On a wide page, the home view has as much below its composer. */
const ROOM_BELOW = 200;

/** Of the room above a composer, the rest stays free: a phone's keyboard may leave little. */
const SHARE = 0.6;

/** By `--dl-reach`, these can be scrolled further. */
const SCROLLED = '.history, .settings-content, .market-body, .page-scroll';

/** Style sheets decide what to do with the lengths. */
export function keepPlace(panel: HTMLElement) {
  const composers = [...document.querySelectorAll<HTMLElement>('.conversation-composer, .initial-composer')];
  const scrolled = document.querySelectorAll<HTMLElement>(SCROLLED);
  let reach = 0;

  function place() {
    // While it is hidden. Measuring would lay out a long conversation before its time.
    if (panel.childElementCount === 0) return;
    const height = document.documentElement.clientHeight;
    const composer = view.cover ? undefined : composers.find(({ offsetHeight }) => offsetHeight > 0);
    const { top, bottom } = composer?.getBoundingClientRect() ?? { top: height, bottom: height };
    const isAbove = height - bottom < ROOM_BELOW;
    panel.style.setProperty('--dl-above', `${isAbove ? height - top : 0}px`);
    panel.style.setProperty('--dl-room', `${isAbove ? top * SHARE : height - bottom}px`);
  }

  // The composer grows with its text, and moves with the page when a keyboard slides in.
  const sizes = new ResizeObserver(() => {
    place();
    if (panel.offsetHeight === reach) return;
    reach = panel.offsetHeight;
    for (const box of scrolled) box.style.setProperty('--dl-reach', `${reach}px`);
  });
  for (const element of [panel, document.querySelector('.app-shell')!, ...composers]) sizes.observe(element);
  changes.view.add(place);
}
