/** Where the download panel stands, so that the user reaches all that lies around and below it. */
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';

/** In px. On a wide page, the home view has as much below its composer. */
const ROOM_BELOW = 200;

/** Of the room above a composer, the rest stays free: a phone's keyboard may leave little. */
const SHARE = 0.6;

/** Style sheets decide what to do with these, and with `--dl-reach`, by which pages can be scrolled on. */
export function keepPlace(panel: HTMLElement) {
  const composers = [...document.querySelectorAll<HTMLElement>('.conversation-composer, .initial-composer')];
  const set = (name: string, length: number) =>
    document.documentElement.style.setProperty(`--dl-${name}`, `${Math.round(length)}px`);

  function place() {
    const height = document.documentElement.clientHeight;
    const composer = view.cover ? undefined : composers.find(({ offsetHeight }) => offsetHeight > 0);
    const { top, bottom } = composer?.getBoundingClientRect() ?? { top: height, bottom: height };
    const isAbove = height - bottom < ROOM_BELOW;
    set('above', isAbove ? height - top : 0);
    set('room', isAbove ? top * SHARE : height - bottom);
    set('reach', panel.offsetHeight);
  }

  // The composer grows with its text, and moves with the page when a keyboard slides in.
  const sizes = new ResizeObserver(place);
  for (const element of [panel, document.querySelector('.app-shell')!, ...composers]) sizes.observe(element);
  changes.view.add(place);
}
