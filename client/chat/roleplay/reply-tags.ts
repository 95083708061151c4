/** Short bracketed instructions in a reply, such as "[表情:微笑]", that the user never sees. */

export const TAG_NAMES: readonly string[] = ['表情', '动作', '情绪', '位置', '大小', '背景', '操作', '任务'];

const OPENER = `\\[(?:${TAG_NAMES.join('|')})[:：]`;

/** The visible text. A tag that never closes takes the rest of the text along. */
export function stripReplyTags(text: string): string {
  return text.replace(new RegExp(`${OPENER}[^\\]]*(?:\\]|$)`, 'g'), '').trim();
}

/** The tags that trigger something, such as "[表情:微笑]" or `<scene>卧室</scene>`, joined by blanks. */
export function extractReplyTags(text: string): string {
  const tags = TAG_NAMES.flatMap((name) => text.match(new RegExp(`\\[${name}[:：][^\\]\\r\\n]*\\]?`, 'g')) ?? []);
  const scenes = text.match(/<scene>[^<\r\n]*<\/scene>/gi) ?? [];
  return [...tags.filter((tag) => tag.endsWith(']')), ...scenes].join(' ');
}
