/** The bar at the head of the memories, the favourites and the achievements of a narrow page, which leads from one to another. */
import { enterNotesMode } from '../../conversation/notes/notes-page.ts';
import { changes } from '../../state/changes.ts';
import { closeOverlay, isOverlayOpen, view } from '../../state/view.ts';
import { continueThumb, markChosen } from '../../ui/choice.ts';
import { controls } from '../../ui/controls.ts';
import { byId } from '../../ui/elements.ts';
import { playAnimation } from '../../ui/motion.ts';

/** From left to right: the names in the markup, each with its page and the way there. */
const SEGMENTS = {
  memory: { page: 'memoryPage', open: () => controls.memoryPage.press() },
  notes: { page: 'notesPage', open: enterNotesMode },
  ach: { page: 'achievementsOverlay', open: () => controls.achievements.press() },
};
type Segment = keyof typeof SEGMENTS;
const ORDER = Object.keys(SEGMENTS);

const buttons = document.querySelectorAll<HTMLElement>('[data-hub]');

export function startMemoriesHub() {
  for (const button of buttons) button.addEventListener('click', () => choose(button.dataset.hub as Segment));
  changes.view.add(markSegment);
  markSegment();
}

const shownSegment = (): Segment =>
  isOverlayOpen('achievements') ? 'ach' : view.page === 'notes' ? 'notes' : 'memory';

function markSegment() {
  const shown = shownSegment();
  markChosen(buttons, ({ dataset }) => dataset.hub === shown, 'active');
}

function choose(segment: Segment) {
  const before = shownSegment();
  // The achievements lie above one of the other pages.
  if (segment === 'ach' && before === 'ach') return closeOverlay();
  SEGMENTS[segment].open();
  if (shownSegment() !== before) slideIn(segment, before);
}

/** Lets the new page come in from the side on which its button stands. The thumb glides there, and the focus goes along. */
function slideIn(segment: Segment, before: Segment) {
  const page = byId(SEGMENTS[segment].page);
  const isRight = ORDER.indexOf(segment) > ORDER.indexOf(before);
  continueThumb(barOf(segment), barOf(before));
  playAnimation(page.querySelector('.page-scroll')!, isRight ? 'mm-slide-in-right' : 'mm-slide-in-left');
  barOf(segment).querySelector<HTMLElement>('.active')!.focus();
}

const barOf = (segment: Segment) => byId(SEGMENTS[segment].page).querySelector('.mobile-hub-seg')!;
