import { agent } from '../services.ts';

/** The tags that are known without an agent. */
export const TAG_NAMES: readonly string[] = ['表情', '动作', '情绪', '位置', '大小', '背景', '操作', '任务'];

/** The tags that trigger something, such as "[表情:微笑]" or `<scene>卧室</scene>`, joined by blanks. */
export function extractReplyTags(text: string): string {
  const names = agent.current?.tags.TAG_NAMES ?? TAG_NAMES;
  const tags = names.flatMap((name) => text.match(new RegExp(`\\[${name}[:：][^\\]\\r\\n]*\\]?`, 'g')) ?? []);
  const scenes = text.match(/<scene>[^<\r\n]*<\/scene>/gi) ?? [];
  return [...tags.filter((tag) => tag.endsWith(']')), ...scenes].join(' ');
}
