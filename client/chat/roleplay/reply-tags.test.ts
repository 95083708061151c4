import { expect, test } from 'vitest';
import { extractReplyTags } from './reply-tags.ts';

test('complete tags are collected from a reply', () => {
  const text =
    '[任务:每天 09:00 喝水] <Scene>卧室</Scene> [操作记录] [动作:挥\n手] <scene>一\n二</scene> [表情：微笑][表情:]';
  expect(extractReplyTags(text)).toBe('[表情：微笑] [表情:] [任务:每天 09:00 喝水] <Scene>卧室</Scene>');
  expect(extractReplyTags('[动作:'.repeat(100_000))).toBe('');
});
