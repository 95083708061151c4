/** The quote of the day in the header, and whether the user has kept it. */
import { changes } from '../state/changes.ts';
import { isTodayQuoteFavorite, loadDailyQuote, toggleQuoteFavorite } from '../state/daily-quote.ts';
import { elements } from '../ui/elements.ts';

export function startQuoteView() {
  const { quoteText, quoteSource, quoteFavBtn } = elements;
  const { text, source } = loadDailyQuote();
  if (quoteText) quoteText.textContent = text;
  if (quoteSource) quoteSource.textContent = source;
  // The header cuts a long quote short.
  quoteText?.closest('.quote-chip')?.setAttribute('title', source ? `${text} — ${source}` : text);
  quoteFavBtn?.addEventListener('click', toggleQuoteFavorite);
  changes.favorites.add(updateQuoteButtons);
  updateQuoteButtons();
}

function updateQuoteButtons() {
  const button = elements.quoteFavBtn;
  const kept = isTodayQuoteFavorite();
  button?.classList.toggle('text-warn', kept);
  button?.classList.toggle('text-dim', !kept);
  button?.setAttribute('aria-pressed', String(kept));
  button?.querySelector('.icon')?.classList.toggle('is-filled', kept);
}
