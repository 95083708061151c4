/** Short bracketed instructions in a reply, such as "[表情:微笑]", that the user never sees. */

export const TAG_NAMES: readonly string[] = ['表情', '动作', '情绪', '位置', '大小', '背景', '操作', '任务'];

interface ReplyTag {
  name: string;
  content: string;
  /** The places of its opening bracket and behind its closing one. */
  start: number;
  end: number;
  /** Whether the end of the tag is certain. Only then it may be carried out. */
  isWhole: boolean;
}

const OPENER = `\\[(?:${TAG_NAMES.join('|')})[:：]`;
const BRACKET = new RegExp(`${OPENER}|[[\\]]`, 'g');
/** Within one line, where code has quotation marks. The closing mark may still be on its way. */
const QUOTED = new RegExp(`(?<=[\\s=(,:：|[{])(["'])(?:(?!\\1|${OPENER})[^\\n])*(?:\\1|$)`, 'g');

/**
 * A tag ends where its brackets pair up, so it may hold commands, code and other tags. Brackets in quotation marks
 * need no partner. A tag that stays open reaches to the end of an unfinished text. In a finished one it has a bracket
 * too many and is taken to end at the first closing one, so that the words behind it aren't lost.
 */
export function findReplyTags(text: string, isUnfinished = false): ReplyTag[] {
  const tags: ReplyTag[] = [];
  /** Plain brackets, too; these have no name. */
  const open: ReplyTag[] = [];
  let closed: ReplyTag | null = null;
  const unquoted = text.replace(QUOTED, (quoted) => quoted.replace(/[[\]]/g, ' '));
  for (const { 0: bracket, index: start } of unquoted.matchAll(BRACKET)) {
    if (bracket !== ']') {
      const tag = { name: bracket.slice(1, -1), content: '', start, end: 0, isWhole: true };
      open.push(tag);
      if (tag.name) tags.push(tag);
      continue;
    }
    const tag = open.pop();
    if (tag) tag.end = start + 1;
    if (tag?.name) closed = tag;
    // Without a partner, this may be where the last tag was meant to end.
    if (!tag && closed) closed.isWhole = false;
  }

  let end = 0;
  let isCertain = true;
  return tags.filter((tag) => {
    if (tag.start < end) return false; // It is part of another tag.
    if (!tag.end) {
      isCertain = false; // What follows may belong to it.
      tag.end = (!isUnfinished && text.indexOf(']', tag.start) + 1) || text.length;
    }
    end = tag.end;
    tag.isWhole &&= isCertain;
    tag.content = text.slice(tag.start + tag.name.length + 2, end - 1).trim();
    return true;
  });
}

/** The visible text. */
export function stripReplyTags(text: string, isUnfinished = false): string {
  let visible = '';
  let from = 0;
  for (const { start, end } of findReplyTags(text, isUnfinished)) {
    visible += text.slice(from, start);
    from = end;
  }
  return (visible + text.slice(from)).trim();
}

/** The tags and scenes that trigger something, such as "[表情:微笑]" or `<scene>卧室</scene>`, joined by blanks. */
export function extractReplyTags(text: string): string {
  const whole = findReplyTags(text).filter(({ isWhole }) => isWhole);
  const tags = TAG_NAMES.flatMap((name) => whole.filter((tag) => tag.name === name));
  const scenes = stripReplyTags(text).match(/<scene>[^<\r\n]*<\/scene>/gi) ?? [];
  return [...tags.map(({ start, end }) => text.slice(start, end)), ...scenes].join(' ');
}
