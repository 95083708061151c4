/** Short bracketed instructions in a reply, such as "[表情:微笑]", that the user never sees. */

export const TAG_NAMES: readonly string[] = ['表情', '动作', '情绪', '位置', '大小', '背景', '操作', '任务'];

/** The tags by which the persona does something. The others only show her. */
export const ACTING_TAGS: readonly string[] = ['操作', '任务'];

interface ReplyTag {
  name: string;
  content: string;
  /** The index of the opening bracket. */
  start: number;
  end: number;
  /** Whether the end of the tag is certain. Only then the tag may be carried out. */
  isWhole: boolean;
}

const START = `(?:${TAG_NAMES.join('|')})[:：]`;
const OPENER = `[[［【]${START}`;
/** Brackets of one kind pair up. In Chinese texts, models also write the wide ones. */
const BRACKETS = [
  { any: new RegExp(`[[［](?:${START})?|[\\]］]`, 'g'), closing: /[\]］]/ },
  { any: new RegExp(`【(?:${START})?|】`, 'g'), closing: /】/ },
];
/**
 * Text in quotation marks, within one line of code. In a text that is still streaming, the closing mark may be missing.
 */
const QUOTED = new RegExp(`(?<=[\\s=(,:：|[{])(["'])(?:(?!\\1|${OPENER})[^\\n])*(?:\\1|$)`, 'g');

/**
 * Finds the tags in a reply. A tag ends where its brackets pair up, so it may hold commands, code and other tags.
 * Brackets in quotation marks need no partner. In an unfinished text, an open tag reaches to the end. In a finished
 * text, an open tag has a bracket too many, and is taken to end at the first closing one, so that the words behind it
 * aren't lost.
 */
export function findReplyTags(text: string, isUnfinished = false): ReplyTag[] {
  const unquoted = text.replace(QUOTED, (quoted) => quoted.replace(/[[\]［］【】]/g, ' '));
  const tags = BRACKETS.flatMap((kind) => tagsIn(unquoted, kind)).toSorted((one, other) => one.start - other.start);
  let end = 0;
  let isCertain = true;
  return tags.filter((tag) => {
    if (tag.start < end) return false; // The tag is part of another one.
    if (!tag.end) {
      isCertain = false; // The text behind an open tag may belong to it.
      const length = isUnfinished ? 0 : text.slice(tag.start).search(tag.closing) + 1;
      tag.end = length ? tag.start + length : text.length;
    }
    end = tag.end;
    tag.isWhole &&= isCertain;
    const contentEnd = tag.closing.test(text[end - 1]!) ? end - 1 : end;
    tag.content = text.slice(tag.start + tag.name.length + 2, contentEnd).trim();
    return true;
  });
}

/** The tags between brackets of one kind, also those within others. An open tag has no end yet. */
function tagsIn(text: string, { any, closing }: (typeof BRACKETS)[number]) {
  const tags: (ReplyTag & { closing: RegExp })[] = [];
  /** The open brackets, also those that begin no tag; these have no name. */
  const open: ReplyTag[] = [];
  let closed: ReplyTag | null = null;
  for (const { 0: bracket, index: start } of text.matchAll(any)) {
    if (!closing.test(bracket)) {
      const tag = { name: bracket.slice(1, -1), content: '', start, end: 0, isWhole: true, closing };
      open.push(tag);
      if (tag.name) tags.push(tag);
      continue;
    }
    const tag = open.pop();
    if (tag) tag.end = start + 1;
    if (tag?.name) closed = tag;
    // A closing bracket without a partner may be where the last tag was meant to end.
    if (!tag && closed) closed.isWhole = false;
  }
  return tags;
}

/** A text with other words in place of some of its tags, which stand in their order. */
export function replaceTags(text: string, tags: readonly ReplyTag[], wordsFor: (tag: ReplyTag) => string): string {
  let replaced = '';
  let from = 0;
  for (const tag of tags) {
    replaced += text.slice(from, tag.start) + wordsFor(tag);
    from = tag.end;
  }
  return replaced + text.slice(from);
}

/** The reply without its tags, as the user reads it. */
export const stripReplyTags = (text: string, isUnfinished = false): string =>
  replaceTags(text, findReplyTags(text, isUnfinished), () => '').trim();

/** The reply with all its tags in the usual brackets, as plug-ins look for them. */
export const inUsualBrackets = (text: string): string =>
  replaceTags(
    text,
    findReplyTags(text).filter(({ start, isWhole }) => isWhole && text[start] !== '['),
    ({ name, content }) => `[${name}:${content}]`,
  );

const SCENE = /<scene>[^<\r\n]*<\/scene>/gi;

export const withoutTagsAndScenes = (text: string, isUnfinished = false): string =>
  stripReplyTags(text, isUnfinished).replace(SCENE, '').trim();

/**
 * A reply's tags and scenes, such as "[表情:微笑]" or `<scene>卧室</scene>`, joined by blanks. If the persona meant to act by a
 * broken tag, it comes last and stays open: whoever carries the tags out then says that nothing was done.
 */
export function extractReplyTags(text: string): string {
  const all = findReplyTags(text);
  const whole = all.filter(({ isWhole }) => isWhole);
  const tags = TAG_NAMES.flatMap((name) => whole.filter((tag) => tag.name === name));
  const scenes = stripReplyTags(text).match(SCENE) ?? [];
  const broken = all.find(({ name, isWhole }) => !isWhole && ACTING_TAGS.includes(name));
  return [
    ...tags.map(({ start, end }) => text.slice(start, end)),
    ...scenes,
    ...(broken ? [`[${broken.name}:${broken.content.replaceAll(']', '')}`] : []),
  ].join(' ');
}
