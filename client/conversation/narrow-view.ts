/** What only the narrow page shows: the quote of the day as a card, and the user's face in the header. */
import { changes } from '../state/changes.ts';
import { getTodayQuote, isTodayQuoteFavorite, toggleQuoteFavorite } from '../state/daily-quote.ts';
import { userProfileInitial } from '../state/profile/index.ts';
import { openProfilePanel } from './profile-panel.ts';

/**
 * Runs once, when the page's elements exist. Listeners report only later changes, so face and
 * button are each drawn once by hand as well.
 */
export function startNarrowView() {
  startQuoteCard(document.getElementById('mobileQuoteCard')!);
  const face = document.getElementById('mobileHomeAvatar')!;
  const drawFace = () => (face.textContent = userProfileInitial());
  face.addEventListener('click', openProfilePanel);
  changes.profile.add(drawFace);
  drawFace();
}

function startQuoteCard(card: HTMLElement) {
  // Read a single time: text and source stay as they are until the page loads again, and only the
  // button follows later changes.
  const { text, source } = getTodayQuote();
  const keep = card.querySelector('button')!;
  const drawKeep = () => {
    keep.classList.toggle('is-on', isTodayQuoteFavorite());
    keep.ariaPressed = String(isTodayQuoteFavorite());
  };
  card.querySelector('.mq-text')!.textContent = text;
  card.querySelector('.mq-foot > span')!.textContent = `— ${source}`;
  // The click does not touch the button's look. That is drawn from the stored favourites, so a
  // change made elsewhere shows in the same way.
  keep.addEventListener('click', toggleQuoteFavorite);
  changes.favorites.add(drawKeep);
  drawKeep();
}
