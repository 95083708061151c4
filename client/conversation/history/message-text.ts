import { escapeHtml } from '../../base/html.ts';
import { FENCED, renderBlocks } from '../../base/markdown/blocks.ts';
import { isChatMarkdown } from '../../base/markdown/index.ts';
import { aroundFormulas } from './formulas.ts';

const CODE = new RegExp(`(${FENCED})`);
const SCENE_LINE = /^[ \t]*<scene>[^<\r\n]{0,64}<\/scene>[ \t]*$/gim;

/** What of a message is shown. Lines that only set the scene are for plug-ins; in a code block they are code. */
export function messageDisplayText(text: string): string {
  return text
    .split(CODE)
    .map((part, index) => (index % 2 ? part : part.replace(SCENE_LINE, '')))
    .join('')
    .trim();
}

/** The markup of a message's text. Its box keeps line breaks, so nothing stands between the blocks. */
export function renderMessageText(text: unknown): string {
  return aroundFormulas(messageDisplayText(String(text ?? '')), (marked) =>
    isChatMarkdown(marked) ? renderBlocks(marked).join('') : escapeHtml(marked),
  );
}

/** Whether there is more to a text than its characters. */
export const isFormatted = (text: string) => text.includes('$') || isChatMarkdown(text);
