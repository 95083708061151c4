/** Where a text has formulas, between dollars. */
import { BACKQUOTED_CODE, TILDED_CODE } from './blocks.ts';
import { WEB_ADDRESS } from './inline.ts';

// Text whose dollars begin no formula: code and addresses.
const KEPT = `(?<kept>${BACKQUOTED_CODE}|${TILDED_CODE}|\`[^\`\\n]+\`|${WEB_ADDRESS})`;
const DISPLAY = String.raw`\$\$(?<display>[\s\S]+?)\$\$`;
/**
 * The rest of a price behind its dollar. Before the next dollar come Chinese words, which a formula has only in
 * commands, or that dollar belongs to another price.
 */
const PRICE = String.raw`\d(?:[^$\n\\]{0,200}[\u3001-\u9fff\uff01-\uff5e]|[^$\n]{0,200}\$\d)`;
const INLINE = String.raw`(?<![\\$])\$(?!${PRICE})(?<inline>[^$\s](?:[^$\n]{0,198}[^$\s])?| [^$\n]{1,198} )\$`;

/** Finds formulas (`display`, `inline`) and, since they hold none, code and addresses (`kept`). */
export const FORMULA = new RegExp(`${KEPT}|${DISPLAY}|${INLINE}`, 'g');
