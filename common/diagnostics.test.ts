import { expect, test } from 'vitest';
import { OstrelDiag } from './diagnostics.ts';

const { title, checklist, problem, summary } = OstrelDiag;

test('a checklist shows a mark for every item, also for an unknown state or a gap', () => {
  const items = [
    { state: 'ok', label: '宠物', detail: '已加载' },
    { state: 'bad', label: '生日', detail: '缺少文件', hint: '到「设置 → 扩展 → 插件」重新安装' },
    { state: 'else' as 'note', label: '游戏' },
    undefined,
  ] as const;
  expect(checklist(items, '插件')).toBe(
    '【插件】\n  ✔ 宠物   已加载\n  ✘ 生日   缺少文件\n      到「设置 → 扩展 → 插件」重新安装\n  ○ 游戏\n  ○ ',
  );
  expect(checklist([{ state: 'warn', label: '模型' }])).toBe('\n  ⚠ 模型');
});

test('a problem says what, where, why and what to do', () => {
  expect(problem({ what: '连不上' })).toBe('✘ 连不上');
  expect(problem({ what: '连不上', how: '重启' })).toBe('✘ 连不上\n  怎么办：重启');
  expect(problem({ what: '连不上', where: '模型', why: '没有网络', how: ['重启', '换一个'] })).toBe(
    '✘ 连不上\n  位置：模型\n  原因：没有网络\n  怎么办（任选一种）：\n      1) 重启\n      2) 换一个',
  );
});

test('a summary names each problem by its first line, and says so when there is none', () => {
  expect(summary()).toBe('✔ 一切正常。');
  expect(summary([], { notes: ['两个插件未启用'] })).toBe('✔ 一切正常。\n  ○ 两个插件未启用');
  expect(summary([problem({ what: '甲', why: '乙' }), '丙'], { after: '其余插件不受影响' })).toBe(
    '✘ 有 2 项需要处理（逐条见上）：\n  1. ✘ 甲\n  2. 丙\n  其余插件不受影响',
  );
});

test('a title carries its duty in brackets', () => {
  expect([title('插件'), title('插件', '加载扩展')]).toEqual(['【插件】', '【插件】（加载扩展）']);
});
