/** Finds the steps in what the model has written: in a tag, or in the tool's argument, where it should write but one. */
import { withoutEnd } from '../../../base/text.ts';
import { findReplyTags } from '../../../chat/roleplay/reply-tags.ts';
import { AGENT_PHONE_OPS, type PhoneAction, type PhoneOperation, readArgs } from './grammar.ts';

/** A whole tag where only its words belong. Models write one into the tool's argument, sometimes in double brackets. */
const TAG_START = /^\[+\s*操作\s*[:：]/;
const MAX_TAGS = 3;
const QUOTED = /^(?:「.*」|“.*”|".*"|`.*`)$/s;

function withoutWrapping(text: string): string {
  let words = text.trim();
  for (let depth = 0; depth < MAX_TAGS && TAG_START.test(words) && words.endsWith(']'); depth += 1)
    words = withoutEnd(words.replace(TAG_START, ''), /]/).trim();
  return QUOTED.test(words) ? words.slice(1, -1).trim() : words;
}

const NAMES = AGENT_PHONE_OPS.join('|');
/** A step's name without "手机", as in "点击 540 1200". Longer words may begin like it. */
const SHORT_NAME = new RegExp(`^(?:${NAMES.replaceAll('手机', '')})(?=$|[\\s\\d(（[「])`);
/** A control by its id, which the phone takes as a key. */
const CONTROL_ID = /^id\s*[=:：]\s*(\S+)$/i;

/** The step that a text asks for; null when it is none. */
export function parsePhoneOperation(text: string): PhoneOperation | null {
  const given = withoutWrapping(text);
  const words = SHORT_NAME.test(given) ? `手机${given}` : given;
  const action = AGENT_PHONE_OPS.find((each) => words.startsWith(each));
  if (!action) return null;
  const args = words
    .slice(action.length)
    .replace(/^(?:：|:(?=\s))/, '')
    .trim();
  const [, id] = (['手机点击', '手机按键'].includes(action) && CONTROL_ID.exec(args)) || [];
  return id ? { action: '手机按键', args: `id:${id}` } : { action, args: readArgs(action, args) };
}

/** The start of a step that needs no "手机", since a place follows. */
export const TOUCH_AT_PLACE = /(?:点击|滑动)\s*[(（[]?\d+[\s,，]+\d/;
/** What begins another step even below a text that is to be typed. */
const CERTAIN_STEP = new RegExp(`^\\s*(?:(?:${NAMES})(?:\\s|$)|(?:手机)?${TOUCH_AT_PLACE.source})`);
/** Where another step may begin: in a new line, or behind an arrow. */
const BREAK = new RegExp(`(\\n|(?:→|->)\\s*(?=[「“"\`]?(?:${NAMES})))`);
const BULLET = /^\s*(?:\d+\s*[.、)）]|[-*•·])\s*/;
/** A piece in quotation marks of its own. A text that holds others may go on behind it. */
const QUOTED_ALONE = /^\s*(?:「[^「」]*」|“[^“”]*”|"[^"]*"|`[^`]*`)\s*$/;
const CODE_BLOCK = /^```\w*\n(.*)\n```$/s;

function beginsStep(piece: string, gap: string, above: PhoneAction | undefined): boolean {
  if (above === '手机写文件') return false;
  return above === '手机输入' ? gap === '\n' && CERTAIN_STEP.test(piece) : parsePhoneOperation(piece) !== null;
}

/** The steps in the lines of a text, each with the lines that belong to it. */
function stepsInLines(text: string): string[] {
  const [first = ''] = text.split(BREAK);
  // Where the first step has a bullet or quotation marks, the others have them, too.
  const withoutBullet = (piece: string) => (BULLET.test(first) ? piece.replace(BULLET, '') : piece);
  const areQuoted = QUOTED_ALONE.test(withoutBullet(first));
  const pieces = (areQuoted ? text : withoutWrapping(text)).split(BREAK);
  const steps: string[] = [];
  let above: PhoneAction | undefined;
  for (let at = 0; at < pieces.length; at += 2) {
    const [gap = '', piece] = [pieces[at - 1], withoutBullet(pieces[at]!)];
    if (steps.length > 0 && !beginsStep(piece, gap, above)) steps.push(`${steps.pop()}${gap}${pieces[at]}`);
    else {
      steps.push(piece);
      above = areQuoted && QUOTED_ALONE.test(piece) ? undefined : parsePhoneOperation(piece)?.action;
    }
  }
  return steps;
}

/** The words of each step that a text asks for: mostly one, but models also write several, a line or a tag each. */
export function phoneStepsIn(text: string): string[] {
  const words = text.trim().replace(CODE_BLOCK, '$1');
  const tags = TAG_START.test(words.replace(BULLET, ''))
    ? findReplyTags(words).filter(({ name }) => name === '操作')
    : [];
  return tags.length > 1 ? tags.flatMap(({ content }) => stepsInLines(content)) : stepsInLines(words);
}
