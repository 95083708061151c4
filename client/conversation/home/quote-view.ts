/** The quote of the day, in the header and, on narrow pages, on a card. */
import { changes } from '../../state/changes.ts';
import { isTodayQuoteFavorite, loadDailyQuote, toggleQuoteFavorite } from '../../state/daily-quote.ts';
import { elements } from '../../ui/elements.ts';

/**
 * Fills the header and the card from one call of loadDailyQuote, so both show the same quote. The
 * texts are written once; what changes later is the chip's visibility and the marks on the
 * buttons.
 */
export function startQuoteView() {
  const { quoteText, quoteSource, quoteFavBtn } = elements;
  const card = document.getElementById('mobileQuoteCard')!;
  const { text, source } = loadDailyQuote();
  quoteText!.textContent = text;
  quoteSource!.textContent = source;
  const chip = quoteText!.closest<HTMLElement>('.quote-chip')!;
  chip.title = source ? `${text} — ${source}` : text;
  // A quote that doesn't fit is hidden, since half a saying says nothing.
  const hideIfCut = () => chip.classList.toggle('invisible', quoteText!.scrollWidth > quoteText!.clientWidth + 1);
  // An observer also reports when it begins to observe, so the first check needs no call of its
  // own. The check allows one pixel: in a width of 200, a text of 201 stays and one of 202 hides
  // the chip.
  const resized = new ResizeObserver(hideIfCut);
  for (const part of [chip, quoteText!]) resized.observe(part);
  card.querySelector('.mq-text')!.textContent = text;
  // An empty source stays empty, so that no dash stands alone.
  card.querySelector('.mq-foot > span')!.textContent = source && `— ${source}`;

  const buttons = [quoteFavBtn!, card.querySelector('button')!];
  for (const button of buttons) button.addEventListener('click', toggleQuoteFavorite);
  const updateQuoteButtons = () => buttons.forEach(markFavorite);
  // Both buttons are marked from the stored favourites, not from the press, so they agree
  // whichever was pressed.
  changes.favorites.add(updateQuoteButtons);
  updateQuoteButtons();
}

function markFavorite(button: HTMLElement) {
  const isFavorite = isTodayQuoteFavorite();
  button.classList.toggle('text-warn', isFavorite);
  button.classList.toggle('text-dim', !isFavorite);
  button.ariaPressed = String(isFavorite);
  button.querySelector('.icon')!.classList.toggle('is-filled', isFavorite);
}
