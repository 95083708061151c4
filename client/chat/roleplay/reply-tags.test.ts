import { expect, test } from 'vitest';
import { extractReplyTags, findReplyTags, inUsualBrackets, stripReplyTags } from './reply-tags.ts';

test.each([
  ['a command with brackets', '[操作:电脑命令 echo ${a[0]}]好了', '好了'],
  ['a lone bracket in quotation marks', '[操作:电脑命令 echo "[" \']\']好了', '好了'],
  ['quotation marks around a tag', '她说 "[表情:微笑]你好"', '她说 "你好"'],
  ['a tag in a file', '[操作:保存文件 a|[表情:微笑]\n- [ ] 二]好了', '好了'],
  ['a tag in brackets', '[嗯[表情：微笑]] [操作记录]', '[嗯] [操作记录]'],
  ['a bracket too many', '[动作:歪头 :[]你好[表情:微笑]。', '你好。', ''],
  ['a file without an end', '写好了。[操作:保存文件 a|- [x] 一\n- 二', '写好了。 一\n- 二', '写好了。'],
  ['tags in wide brackets', '【表情：微笑】你好［动作:挥手］。【注】', '你好。【注】'],
  ['wide brackets in a file', '[操作:保存文件 a|见】【标题】]好了', '好了'],
  ['a wide tag that never closes', '你好。【动作:把灯', '你好。'],
  ['a tag that never closes', '你好。[动作:把灯', '你好。'],
])('the user sees what stands beside %s', (_, written, visible, visibleWhenCutOff = visible) => {
  expect(stripReplyTags(written)).toBe(visible);
  expect(stripReplyTags(written, true)).toBe(visibleWhenCutOff);
});

test('complete tags are collected from a reply', () => {
  const text =
    '[任务:每天 09:00 喝水] <Scene>卧室</Scene> [操作记录] [操作:保存文件 a|<scene>[1]\n</scene>] <scene>一\n二</scene> [表情：微笑][表情:] [动作:挥';
  expect(extractReplyTags(text)).toBe(
    '[表情：微笑] [表情:] [操作:保存文件 a|<scene>[1]\n</scene>] [任务:每天 09:00 喝水] <Scene>卧室</Scene>',
  );
  expect(extractReplyTags('[动作:'.repeat(100_000))).toBe('');
});

test('wide brackets pair up with their own kind, and plug-ins read the usual ones', () => {
  const text = '【表情：微笑】［操作：电脑命令 echo "】" [1]］【任务:每天 喝[水】[动作:挥手]';
  expect(findReplyTags(text).map(({ content, isWhole }) => [content, isWhole])).toEqual([
    ['微笑', true],
    ['电脑命令 echo "】" [1]', true],
    ['每天 喝[水', true],
    ['挥手', true],
  ]);
  expect(inUsualBrackets(text)).toBe('[表情:微笑][操作:电脑命令 echo "】" [1]][任务:每天 喝[水][动作:挥手]');
});
