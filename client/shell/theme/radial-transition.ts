import { prefersReducedMotion } from '../../ui/motion.ts';

/** A background tab may never report the end of a transition. */
const LONGEST_SWITCH_MS = 900;

let lastPress: { x: number; y: number } | null = null;
let running = 0;

addEventListener(
  'pointerdown',
  ({ clientX, clientY }) => {
    lastPress = { x: clientX, y: clientY };
  },
  true,
);

/**
 * Makes a change of look visible as a circle that opens from the last press. Without a press,
 * or where motion isn't wanted or possible, the change is simply made.
 */
export function radialTransition(change: () => void) {
  if (!lastPress || !document.startViewTransition || prefersReducedMotion()) return change();

  const { x, y } = lastPress;
  const root = document.documentElement;
  const radius = Math.hypot(Math.max(x, innerWidth - x), Math.max(y, innerHeight - y));
  root.style.setProperty('--rd-theme-x', `${x}px`);
  root.style.setProperty('--rd-theme-y', `${y}px`);
  root.style.setProperty('--rd-theme-r', `${Math.ceil(radius)}px`);

  running += 1;
  root.classList.add('rd-theme-switching');
  let finished = false;
  const finish = () => {
    if (finished) return;
    finished = true;
    running -= 1;
    if (running === 0) root.classList.remove('rd-theme-switching');
  };

  try {
    const transition = document.startViewTransition(change);
    // A transition that is skipped for the next one still makes its change.
    transition.ready.catch(() => {});
    transition.finished.then(finish, finish);
    setTimeout(finish, LONGEST_SWITCH_MS);
  } catch {
    change();
    finish();
  }
}
