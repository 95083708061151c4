/**
 * The marks by which a model's prompt template tells messages apart. Where a server doesn't know them, they stand in the
 * reply, and behind the last one the model may have gone on with the user's next words.
 */
import { CODE } from '../../../common/quoted.ts';

/** <|im_end|>, <|start|>assistant, <|channel|>final, </s> */
const MARK = String.raw`<(?:[|｜][\w▁]+[|｜]?|\w+\||\/s|eos|(?:start|end)_of_turn)>(?:\s*(?:assistant|model|final|commentary)(?=\s|<|$))?`;
const SOMEONE_ELSE = String.raw`<(?:\|(?:im_)?start(?:_header_id)?\||start_of_turn|\|turn)>\s*(?:user|system|tool)\b|<[|｜](?:user|observation)[|｜]>`;
const MARKS = new RegExp(
  [
    CODE,
    String.raw`(?:(?:${MARK}\s*)+|(?<![^\n]))(?:${SOMEONE_ELSE})[^]*`,
    // What it imagines as the result of a call
    String.raw`<tool_response>[^]*?(?:<\/tool_response>|$)`,
    String.raw`^(?:\s*${MARK})+`,
    String.raw`${MARK}(?:\s*${MARK})+`,
    String.raw`${MARK}\s*$`,
  ].join('|'),
  'gi',
);

/** The words between the marks. A single mark within a text is only mentioned. */
export const withoutMarks = (text: string): string =>
  text.replace(MARKS, (found, code?: string) => (code ? found : '\n\n')).trim();

const UNFINISHED = [
  // Any tag or mark, and what belongs to it
  String.raw`\[\/?[a-z_]*\]?`,
  String.raw`<(?:[a-z/][\w▁:/|｜]*>?|\s*[|｜][^<>]{0,60}>?|\s*)`,
  String.raw`<[^<>]{0,20}\b(?:invoke|function)\b[^<>]*`,
  String.raw`<\|(?:start|channel)\|>[^<]*|<(?:\|im_start\||start_of_turn|\|turn|\|channel)>\s*\w*`,
  // A call that is nothing but JSON
  String.raw`(?<![^\n])[^\S\n]*(?:\[\s*)?\{[\s\w"':,.{-]{0,80}`,
];
const UNFINISHED_MARK = new RegExp(`(?:${UNFINISHED.join('|')})$`, 'i');

/** A text that is still arriving, up to a mark or tag that only the next characters can tell. */
export const withoutUnfinishedMark = (text: string): string => text.replace(UNFINISHED_MARK, '');
