import { escapeHtml } from '../../base/html.ts';
import { BACKQUOTED_CODE, renderBlocks } from '../../base/markdown/blocks.ts';
import { isChatMarkdown } from '../../base/markdown/index.ts';
import { renderWithFormulas } from './formulas.ts';

const CODE_OR_SCENE_LINE = new RegExp(`${BACKQUOTED_CODE}|^[ \\t]*<scene>[^<\\r\\n]{0,64}</scene>[ \\t]*$`, 'gim');

/** Below a reply that ended before it was whole. The hint goes once something follows. */
export const CUT_OFF = { note: '这条回复没有说完。', hint: '回一句「继续」，可以接着听。' };

/** What of a message is shown. Lines that only set the scene are for plug-ins; in a code block they are code. */
export function messageDisplayText(text: string): string {
  return text.replace(CODE_OR_SCENE_LINE, (found) => (found.startsWith('`') ? found : '')).trim();
}

/** The markup of a message's text. Its box keeps line breaks, so nothing stands between the blocks. `early`: see `formulas.ts`. */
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

/** The words without their markup, a block a line. */
export function plainText(text: string): string {
  const box = document.createElement('div');
  box.innerHTML = renderMessageText(text);
  return [...box.childNodes].map(({ textContent }) => textContent).join('\n');
}

/** Whether there is more to a text than its characters. */
export const isFormatted = (text: string) => text.includes('$') || isChatMarkdown(text);
