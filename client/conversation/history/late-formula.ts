/** Plug-ins put markup into the page and leave it there. A formula that came too early for the typesetter catches up by itself. */
import { escapeHtml } from '../../base/html.ts';
import { renderWithFormulas, whenTypeset } from './formulas.ts';
import { renderMessageText } from './message-text.ts';

class LateFormula extends HTMLElement {
  async connectedCallback() {
    await whenTypeset();
    this.outerHTML = renderWithFormulas(this.textContent, escapeHtml);
  }
}

customElements.define('late-formula', LateFormula);

/** As `renderMessageText`, for markup that nobody draws anew. */
export const renderLastingText = (text: unknown): string =>
  renderMessageText(text, (source) => `<late-formula>${source}</late-formula>`);
