/** The visible text of a message, and its markup with formulas. */
import { escapeHtml } from '../../base/html.ts';
import { BACKQUOTED_CODE, renderBlocks } from '../../base/markdown/blocks.ts';
import { mayHaveFormulas, replaceFormulas, type Formula } from '../../base/markdown/formulas.ts';
import { isChatMarkdown } from '../../base/markdown/index.ts';
import { renderPlain } from '../../base/markdown/inline.ts';
import { port } from '../../base/port.ts';
import type { ChatMessage } from '../../state/records.ts';

const CODE_OR_SCENE_LINE = new RegExp(`${BACKQUOTED_CODE}|^[ \\t]*<scene>[^<\\r\\n]{0,64}</scene>[ \\t]*$`, 'gim');

const CUT_OFF = { note: '这条回复没有说完。', hint: '回一句「继续」，可以接着听。' };
const DECLINED = { note: '说到这里，模型拒绝继续。', hint: '换个说法再试一次，或者换一个模型。' };

/** The note below a reply that is incomplete. The hint disappears once another message follows. */
export const cutOffWords = ({ cutOff }: ChatMessage) => (cutOff === 'declined' ? DECLINED : CUT_OFF);

/**
 * The visible part of a message's text. Lines that only set the scene are for plug-ins; in a code block they are code.
 */
export function messageDisplayText(text: string): string {
  return text.replace(CODE_OR_SCENE_LINE, (found) => (found.startsWith('`') ? found : '')).trim();
}

/**
 * The markup of a message's text. No white space stands between its blocks, since the box around them keeps line
 * breaks. `early` marks up formulas that can't be typeset yet.
 */
export function renderMessageText(text: unknown, early?: (source: string) => string): string {
  const shown = messageDisplayText(String(text ?? ''));
  // Plain text would keep the blank lines around a formula that stands on lines of its own.
  const hasDisplayFormula = /^[^\S\n]{0,99}(?:\$\$|\\\[)/m.test(shown);
  return renderWithFormulas(
    shown,
    (marked) => (hasDisplayFormula || isChatMarkdown(marked) ? renderBlocks(marked).join('') : renderPlain(marked)),
    early,
  );
}

/** The words of a message without markup, each block on a line of its own. */
export function plainText(text: string): string {
  const box = document.createElement('div');
  box.innerHTML = renderMessageText(text);
  return [...box.childNodes].map(({ textContent }) => textContent).join('\n');
}

/** Whether a text is more than plain words: it has markdown, formulas or addresses. */
export const isFormatted = (text: string) => mayHaveFormulas(text) || text.includes('://') || isChatMarkdown(text);

/**
 * A formula in markup of a plug-in, which stays in the page as it is. If the typesetter isn't there yet, the formula is
 * typeset later by itself.
 */
class LateFormula extends HTMLElement {
  async connectedCallback() {
    await arriving;
    this.outerHTML = renderWithFormulas(this.textContent, escapeHtml);
  }
}

customElements.define('late-formula', LateFormula);

/** Like `renderMessageText`, but for markup that isn't drawn anew later. */
export const renderLastingText = (text: unknown): string =>
  renderMessageText(text, (source) => `<late-formula>${source}</late-formula>`);

/**
 * The typesetter has arrived. It is large, so it is loaded with the first formula. Before that, formulas show as they
 * were written.
 */
export const typesetterArrived = port<[]>('[Math] 公式没有重新排版:');

let typesetter: typeof import('./typeset.ts') | undefined;
/** Resolves when the requested typesetter is there or has failed to load. */
let arriving: Promise<void> | undefined;

const PLACE = /<[^>]*>|\uE000(\d+)\uE001/g;

/**
 * Renders a text with formulas. The renderer sees only placeholders for them, so that it can't take a star or an
 * underline in a formula for emphasis. `early` marks up formulas that can't be typeset yet.
 */
function renderWithFormulas(
  text: string,
  render: (text: string) => string,
  early = (source: string) => source,
): string {
  const formulas: Formula[] = [];
  const marked = replaceFormulas(text, (formula) => `\uE000${formulas.push(formula) - 1}\uE001`);
  const markup = render(marked);
  if (formulas.length === 0) return markup;

  const at = (index: string) => formulas[Number(index)];
  return markup.replace(PLACE, (found: string, index?: string) => {
    // Inside an HTML tag, as in the address of a link, a formula stays plain text.
    if (index === undefined)
      return found.replace(/\uE000(\d+)\uE001/g, (place, inTag: string) => escapeHtml(at(inTag)?.written ?? place));
    const formula = at(index);
    return formula ? formulaMarkup(formula, early) : found;
  });
}

function formulaMarkup({ source, display, written }: Formula, early: (source: string) => string): string {
  const asWritten = escapeHtml(written);
  if (!typesetter) {
    arriving ??= fetchTypesetter();
    return early(asWritten);
  }
  try {
    // The source is what the user copies.
    const markup = typesetter.typeset(source, display)?.replace('<math', () => `<math data-source="${asWritten}"`);
    if (markup) return display ? `<span class="math-display" tabindex="0">${markup}</span>` : markup;
  } catch (error) {
    console.warn('[Math] 公式无法排版:', error);
  }
  return `<span class="temml-error" title="公式有误，按原文显示">${asWritten}</span>`;
}

/**
 * Fetches the typesetter while a reply is still being written. If it came only once the formulas are drawn, they would
 * push away what the user reads.
 */
export function expectFormulas(text: string) {
  if (arriving || !mayHaveFormulas(text)) return;
  if (replaceFormulas(text, () => '') !== text) arriving = fetchTypesetter();
}

async function fetchTypesetter() {
  try {
    typesetter = await import('./typeset.ts');
    typesetterArrived.call();
  } catch (error) {
    console.warn('[Math] 公式排版没有加载成功，公式按原文显示', error);
  }
}
