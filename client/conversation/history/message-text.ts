/** What of a message is shown, and its markup with formulas. */
import { escapeHtml } from '../../base/html.ts';
import { BACKQUOTED_CODE, renderBlocks, TILDED_CODE } from '../../base/markdown/blocks.ts';
import { isChatMarkdown } from '../../base/markdown/index.ts';
import { WEB_ADDRESS } from '../../base/markdown/inline.ts';
import { port } from '../../base/port.ts';

const CODE_OR_SCENE_LINE = new RegExp(`${BACKQUOTED_CODE}|^[ \\t]*<scene>[^<\\r\\n]{0,64}</scene>[ \\t]*$`, 'gim');

/** Below a reply that ended before it was whole. The hint goes once something follows. */
export const CUT_OFF = { note: '这条回复没有说完。', hint: '回一句「继续」，可以接着听。' };

/** What of a message is shown. Lines that only set the scene are for plug-ins; in a code block they are code. */
export function messageDisplayText(text: string): string {
  return text.replace(CODE_OR_SCENE_LINE, (found) => (found.startsWith('`') ? found : '')).trim();
}

/** The markup of a message's text. Its box keeps line breaks, so nothing stands between the blocks. `early` marks up formulas that can't be typeset yet. */
export function renderMessageText(text: unknown, early?: (source: string) => string): string {
  const shown = messageDisplayText(String(text ?? ''));
  // Plain text would keep the blank lines around a formula that stands on lines of its own.
  const hasDisplayFormula = /^[^\S\n]{0,99}\$\$/m.test(shown);
  return renderWithFormulas(
    shown,
    (marked) => (hasDisplayFormula || isChatMarkdown(marked) ? renderBlocks(marked).join('') : escapeHtml(marked)),
    early,
  );
}

/** The words of a message without their markup, a block a line. */
export function plainText(text: string): string {
  const box = document.createElement('div');
  box.innerHTML = renderMessageText(text);
  return [...box.childNodes].map(({ textContent }) => textContent).join('\n');
}

/** Whether there is more to a text than its characters. */
export const isFormatted = (text: string) => text.includes('$') || isChatMarkdown(text);

/** Plug-ins put markup into the page and leave it there. A formula that came too early for the typesetter catches up by itself. */
class LateFormula extends HTMLElement {
  async connectedCallback() {
    await arriving;
    this.outerHTML = renderWithFormulas(this.textContent, escapeHtml);
  }
}

customElements.define('late-formula', LateFormula);

/** As `renderMessageText`, for markup that nobody draws anew. */
export const renderLastingText = (text: unknown): string =>
  renderMessageText(text, (source) => `<late-formula>${source}</late-formula>`);

/** The typesetter of formulas is large, so it arrives with the first one. Before that, formulas stand in the page as they were written. */
export const typesetterArrived = port<[]>('[Math] 公式没有重新排版:');

let typesetter: typeof import('./typeset.ts') | undefined;
/** Completes when the typesetter that a formula has asked for is there, or can't be had. */
let arriving: Promise<void> | undefined;

interface Formula {
  source: string;
  display: boolean;
}

// Code and addresses keep their dollars, and so do prices and names of variables.
const KEPT = `(?<kept>${BACKQUOTED_CODE}|${TILDED_CODE}|\`[^\`\\n]+\`|${WEB_ADDRESS})`;
const DISPLAY = String.raw`\$\$(?<display>[\s\S]+?)\$\$`;
/** Before the next dollar come Chinese words, which a formula has only in commands, or it belongs to another price. */
const PRICE = String.raw`\d(?:[^$\n\\]{0,200}[\u3001-\u9fff\uff01-\uff5e]|[^$\n]{0,200}\$\d)`;
const INLINE = String.raw`(?<![\\$])\$(?!${PRICE})(?<inline>[^$\s](?:[^$\n]{0,198}[^$\s])?| [^$\n]{1,198} )\$`;
const FORMULA = new RegExp(`${KEPT}|${DISPLAY}|${INLINE}`, 'g');
const PLACE = /<[^>]*>|\uE000(\d+)\uE001/g;

/**
 * Renders a text whose formulas are out of the renderer's way: it sees only their places, so that
 * it can't take a star or an underline in them for emphasis. `early` marks up those that can't be typeset yet.
 */
function renderWithFormulas(
  text: string,
  render: (text: string) => string,
  early = (source: string) => source,
): string {
  const formulas: Formula[] = [];
  const marked = text.replace(FORMULA, (found: string, ...groups: unknown[]) => {
    const { kept, display, inline } = groups.at(-1) as Record<string, string | undefined>;
    if (kept) return found;
    formulas.push({ source: (display ?? inline)!, display: display !== undefined });
    return `\uE000${formulas.length - 1}\uE001`;
  });
  const markup = render(marked);
  if (formulas.length === 0) return markup;

  const at = (index: string) => formulas[Number(index)];
  return markup.replace(PLACE, (found: string, index?: string) => {
    // Inside a tag, as in the address of a link, a formula is only text.
    if (index === undefined)
      return found.replace(/\uE000(\d+)\uE001/g, (place, inTag: string) => formulaSource(at(inTag)) ?? place);
    const formula = at(index);
    return formula ? formulaMarkup(formula, early) : found;
  });
}

function formulaSource(formula: Formula | undefined): string | undefined {
  if (!formula) return undefined;
  const dollars = formula.display ? '$$' : '$';
  return escapeHtml(dollars + formula.source + dollars);
}

function formulaMarkup(formula: Formula, early: (source: string) => string): string {
  const { source, display } = formula;
  try {
    const markup = typesetter?.typeset(source, display);
    if (markup) return display ? `<span class="math-display" tabindex="0">${markup}</span>` : markup;
  } catch (error) {
    console.warn('[Math] 公式无法排版:', error);
  }
  const written = formulaSource(formula)!;
  if (typesetter) return written;
  arriving ??= fetchTypesetter();
  return early(written);
}

async function fetchTypesetter() {
  try {
    typesetter = await import('./typeset.ts');
    typesetterArrived.call();
  } catch (error) {
    console.warn('[Math] 公式排版没有加载成功，公式按原文显示', error);
  }
}
