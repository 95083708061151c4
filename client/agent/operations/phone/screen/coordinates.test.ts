import { expect, test, vi } from 'vitest';
import { coordsProblem, noteScreenSize } from './coordinates.ts';

const UPRIGHT = { screenWidth: 1080, screenHeight: 2400 };

const AGAIN = '（1080×2400）。请先 [操作:手机查看界面] 重读一次界面，再按最新坐标';
test.each([
  ['手机点击', '1080 2400', ''],
  ['手机点击', '1081 5', `坐标 (1081,5) 超出屏幕${AGAIN}点击。`],
  ['手机点击', '-5 20', `坐标 (-5,20) 超出屏幕${AGAIN}点击。`],
  ['手机点击', '中间', ''],
  ['手机滑动', '5 5 5 2401 300', `滑动坐标超出屏幕${AGAIN}滑动。`],
  ['手机滑动', '5 x 5 6', `滑动坐标超出屏幕${AGAIN}滑动。`],
  ['手机滑动', '5 5 5 6 3000', ''],
  ['手机输入', '9999 9999', ''],
])('%s %s', async (action, args, problem) => {
  noteScreenSize(UPRIGHT);
  const takeShot = vi.fn(async () => null);
  expect(await coordsProblem({ action, args }, takeShot)).toBe(problem);
  expect(takeShot).toHaveBeenCalledTimes(problem ? 1 : 0);
});

test.each([
  ['手机点击', '0.5 0.3', true],
  ['手机滑动', '0.5 0.8 0.5 0 300', true],
  ['手机点击', '540.5 0.3', false],
  ['手机点击', '0 0', false],
  ['手机点击', '', false],
  ['手机输入', '0.5 0.3', false],
])('%s %s names a share of the screen: %s', async (action, args, isRefused) => {
  const problem = await coordsProblem({ action, args }, async () => null);
  expect(problem.includes('像素')).toBe(isRefused);
});

test('after the phone is turned, a tap is measured by the new screen', async () => {
  noteScreenSize(UPRIGHT);
  const takeShot = async () => ({ screenWidth: 2400, screenHeight: 1080 });
  expect(await coordsProblem({ action: '手机点击', args: '2300 500' }, takeShot)).toBe('');
  expect(await coordsProblem({ action: '手机点击', args: '500 2300' }, takeShot)).toContain('（2400×1080）');
});
