/**
 * The page's markdown renderer, for untrusted texts from models, plug-ins and feeds. It supports a subset of
 * markdown, escapes all HTML and allows only safe link protocols.
 */
import { readFence, readHeadingLine, renderBlocks, toLines } from './blocks.ts';
import { escapeMarkdownText, renderInline } from './inline.ts';

const MAX_OUTLINE = 12;

const MARKED_LINE = /^[^\S\n]{0,99}(?:#{1,6}\s|[-*+]\s|>\s|```|---|\d{1,3}\.\s|\|)/m;
const MARKED_WORDS = /\*\*[^*]+\*\*|`[^`]+`|\[[^\]]{1,500}\]\([^)\s]{1,2048}\)/;

/** Whether a message contains markdown. Any other is shown as plain text. */
export const isChatMarkdown = (text: string) => MARKED_LINE.test(text) || MARKED_WORDS.test(text);

export const OstrelReadme = {
  render: (text: unknown): string => renderBlocks(text).join('\n'),

  /** The headings of level 2 and 3, for a table of contents. */
  outline(text: unknown): { level: number; text: string }[] {
    const lines = toLines(text);
    const headings: { level: number; text: string }[] = [];
    for (let at = 0; at < lines.length && headings.length < MAX_OUTLINE;) {
      const heading = readHeadingLine(lines[at]!);
      if (heading?.level === 2 || heading?.level === 3)
        headings.push({ level: heading.level, text: heading.text.trim() });
      at = readFence(lines, at)?.end ?? at + 1;
    }
    return headings;
  },

  stats(text: unknown): { lines: number; chars: number; reading: number } {
    const content = String(text || '');
    const ideographs = content.match(/[\u4e00-\u9fa5]/g)?.length ?? 0;
    const words = content.match(/\w+/g)?.length ?? 0;
    return { lines: content ? content.split('\n').length : 0, chars: content.length, reading: ideographs + words };
  },

  inline: renderInline,
  escapeHtml: escapeMarkdownText,
  renderChat: (text: unknown): string =>
    isChatMarkdown(String(text ?? '')) ? OstrelReadme.render(text) : escapeMarkdownText(text),
};
