import { cutText } from '../../common/text.ts';

/** A page's own words in quotation marks, so that they don't pass for ours. */
export const quoted = (text: string) => `「${cutText(text.replace(/[\s「」]+/g, ' '), 200)}」`;
