/*
 * Works the simulated phone from two sides: steps go through the page's device interface, as the
 * persona takes them, while the user's presses go to the frame that shows the screen. Each step is
 * tied to one way of acting, so another can't stand in for it. Most taps get their place from a
 * listing read just before. The tests check what she may see and press, and that she and the user
 * don't disturb each other.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { phoneStage } from './phone-stage.ts';

describe.skipIf(!CHROMIUM)('the simulated phone', () => {
  const stage = phoneStage();

  /** Takes a step in this way, and no other. */
  const stepsOn =
    (page: Page, backend: string) =>
    (action: string, args: string | number[] = '') =>
      page.evaluate((step) => window.phone!.device.exec!(step), {
        action,
        args: String(args).replaceAll(',', ' '),
        backend,
        strictBackend: true,
      });

  /** Where a listing of the screen has this text. */
  function placeOf(words: string, listing = ''): number[] {
    // Only the first line with the text is tried, and it must end in its place: "#7 周晓 [540,960]"
    // gives 540 and 960. Throwing with the whole listing shows what was on the screen.
    const line = listing.split('\n').find((one) => one.includes(words));
    const [, x, y] = /^#\d+ .* \[(\d+),(\d+)\]$/.exec(line ?? '') ?? [];
    if (!y) throw new Error(`no ${words} in ${listing}`);
    return [Number(x), Number(y)];
  }

  test('the persona sees and presses what the user sees, however the phone is held, once they allow it', async () => {
    const { page, app } = await stage.openPhone();
    const step = stepsOn(page, 'accessibility');
    const screen = page.frameLocator('#phone iframe');
    await expect(step('手机查看界面')).rejects.toThrow('没有权限');

    await page.evaluate(() => window.phone!.device.openAccessibilitySettings!());
    // The system's page covers the app, and the app's own document has to notice.
    expect(await app.evaluate(() => document.hidden)).toBe(true);
    await screen.getByRole('switch').check();
    await screen.getByRole('button', { name: '返回' }).click();
    expect(await app.evaluate(() => document.hidden)).toBe(false);

    await step('手机打开', 'cn.example.settings');
    const name = '开发者选项';
    // The entry must be out of sight at first, or the swipes below would prove nothing.
    expect((await step('手机查看界面')).text).not.toContain(name);
    for (const isTurned of [false, true]) {
      if (isTurned) await page.getByRole('button', { name: '转动手机' }).click();
      const { screenWidth, screenHeight, imageBase64 } = await step('手机截图');
      expect([screenWidth, screenHeight]).toEqual(isTurned ? [2400, 1080] : [1080, 2400]);
      // That many characters of Base64 are about 7,500 bytes, so a missing or empty picture fails.
      expect(imageBase64?.length).toBeGreaterThan(10_000);

      let { text } = await step('手机查看界面');
      // Gives up after 20 swipes, and then the search for the place throws.
      for (let swipes = 0; swipes < 20 && !text?.includes(name); swipes++) {
        await step('手机滑动', [500, 800, 500, 400, 50]);
        ({ text } = await step('手机查看界面'));
      }
      await step('手机点击', placeOf(name, text));
      // The first tap switches it on. The second, with the phone turned, switches the same one off
      // again.
      expect(await screen.getByRole('switch', { name }).isChecked()).toBe(!isTurned);
    }
  });

  test('on the second display she works while the user types on theirs', async () => {
    const { page } = await stage.openPhone();
    const step = stepsOn(page, 'module');
    const screen = page.frameLocator('#phone iframe');
    await screen.getByRole('button', { name: '主页' }).click();
    await screen.getByRole('button', { name: '备忘录' }).click();
    await screen.getByRole('button', { name: '新建' }).click();
    await screen.getByPlaceholder('标题').click();
    await page.keyboard.type('我的');

    await step('手机打开', 'cn.example.messages');
    // Each tap changes the screen, so the next place is read from a new listing.
    await step('手机点击', placeOf('周晓', (await step('手机查看界面')).text));
    await step('手机点击', placeOf('id=message', (await step('手机查看界面')).text));
    await step('手机输入', '马上到');
    await step('手机按键', '回车');
    expect((await step('手机查看界面')).text).toContain('“马上到”');

    // Typed without another click, so it lands behind 我的 only if her work has left the focus in
    // the user's title.
    await page.keyboard.type('笔记');
    expect(await screen.getByPlaceholder('标题').inputValue()).toBe('我的笔记');
    expect(await page.evaluate(() => window.phone!.device.liveFrame!())).toMatchObject({ ok: true, status: 'running' });
  });

  test('only the user can press the bar that stops her', async () => {
    const { page } = await stage.openPhone();
    const screen = page.frameLocator('#phone iframe');
    await page.evaluate(() => window.phone!.device.requestOverlay!());
    await screen.getByRole('switch').check();
    await page.evaluate(() => window.phone!.device.openAccessibilitySettings!());
    await screen.getByRole('switch').check();

    // Not awaited yet: it ends only when the user presses stop, further down.
    const answer = page.evaluate(async () => {
      const { device } = window.phone!;
      await device.showOverlay!({ text: '第 1 步' });
      const answers: unknown[] = [];
      device.addListener!('overlayApproval', (given) => answers.push(given));
      // Listens before the question is shown, so that no press is missed.
      const stopped = new Promise<void>((resolve) => void device.addListener!('overlayStop', resolve));
      await device.askOverlayApproval!({ action: '删除文件' });
      await stopped;
      return answers;
    });
    const allow = screen.getByRole('button', { name: '允许' });
    await allow.waitFor();
    const place = await allow.evaluate((button) => {
      const { x, y, width, height } = button.getBoundingClientRect();
      // The middle of the button, times three to get from the frame's units to those of the steps:
      // 100 and 200 become 300 and 600.
      return [(x + width / 2) * 3, (y + height / 2) * 3];
    });
    const step = stepsOn(page, 'accessibility');
    expect((await step('手机查看界面')).text).not.toContain('允许');
    // Her tap hits the very place of the button. Had it counted, the button would be gone for the
    // user, or there would be a second answer in the end.
    await step('手机点击', place);
    await allow.click();
    await screen.getByRole('button', { name: '停止' }).click();
    expect(await answer).toEqual([{ allowed: true }]);
  });
});
