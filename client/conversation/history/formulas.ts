/** Formulas in texts. Their typesetter is large, so it arrives with the first one. */
import { escapeHtml } from '../../base/html.ts';
import { BACKQUOTED_CODE, TILDED_CODE } from '../../base/markdown/blocks.ts';
import { WEB_ADDRESS } from '../../base/markdown/inline.ts';
import { port } from '../../base/port.ts';

/** Before the typesetter is there, formulas stand in the page as they were written. */
export const typesetterArrived = port<[]>('[Math] 公式没有重新排版:');

let typesetter: typeof import('./typeset.ts') | undefined;
let arriving: Promise<unknown> | undefined;

/** Completes when the typesetter that a formula has asked for is there, or can't be had. */
export const whenTypeset = async () => void (await arriving);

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
export function renderWithFormulas(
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
