import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { zip } from '../store/zip.ts';
import { CHROMIUM } from './browser.ts';
import { sampleFiles } from './sample-plugins.ts';
import { openSettingsTab } from './settings-panel.ts';
import { stage } from './stage.ts';

/** One of the sample plug-ins, with a description of its own. */
const samplePackage = (name: string) => ({
  name: `${name}.zip`,
  mimeType: 'application/zip',
  buffer: Buffer.from(zip({ ...sampleFiles(name), 'README.md': `# ${name}\n\n## 用法\n\n按一下**按钮**。` })),
});

describe.skipIf(!CHROMIUM)('the plug-in panel', () => {
  const shared = stage();
  const card = (page: Page, id: string) => page.locator(`.mod-card[data-mod-id="${id}"]`);
  const hint = (page: Page) => page.locator('#modsHint').textContent();
  const dialog = (page: Page) => page.locator('#customModalMessage');

  test.each([
    ['wide', 1280],
    ['narrow', 390],
  ])('installs plug-ins, switches them, shows what they say of themselves, and deletes them, %s', async (_, width) => {
    const page = await shared.open({ viewport: { width, height: 800 }, reducedMotion: 'reduce' });
    await openSettingsTab(page, 'tab-mods');
    await page.getByText('还没有插件').waitFor();

    const upload = async (id: string, name: string, next: string) => {
      await page.setInputFiles('#modsFileInput', samplePackage(id));
      await page.getByText(new RegExp(`^✅ 已安装 ${name}（.*，${next}$`)).waitFor();
    };
    await upload('tabletop', '跑团桌', '但它需要的插件还不齐（见它的卡片）');
    // What it needs isn't there yet.
    await card(page, 'tabletop').getByRole('switch').click();
    await expect.poll(() => hint(page)).toContain('没有启动 跑团桌：已拒绝加载：前置插件「dice」未安装');
    expect(await card(page, 'tabletop').getByRole('switch').isChecked()).toBe(false);
    await upload('dice', '骰子', '需要它的插件会把它一起打开');
    await card(page, 'tabletop').getByRole('switch').click();
    await expect.poll(() => hint(page)).toBe('已启用 跑团桌（立即生效），连同前置 骰子 一起打开');
    expect(await page.locator('#headerModSlot').getByText('掷骰').count()).toBe(1);

    const needed = card(page, 'dice').getByRole('switch');
    expect(await needed.isVisible()).toBe(false);
    await page.getByRole('button', { name: '前置扩展' }).click();
    await needed.click();
    await page.getByText('「跑团桌」 正在使用这个插件。如需关闭，请先关闭 「跑团桌」。').waitFor();
    expect(await needed.isChecked()).toBe(true);
    await page.click('#customModalConfirmBtn');

    await card(page, 'tabletop').locator('.mod-readme-btn').click();
    await page.locator('#modReadmeBody strong', { hasText: '按钮' }).waitFor();
    expect(await page.locator('#modReadmeFile').textContent()).toBe('README.md · 5 行 · 29 字');
    await page.keyboard.press('Escape');
    await card(page, 'tabletop').locator('.mod-opensettings').click();
    await page.getByLabel('骰子面数').waitFor();
    await page.keyboard.press('Escape');

    for (const [id, name] of [
      ['tabletop', '跑团桌'],
      ['dice', '骰子'],
    ]) {
      await card(page, id!).locator('.mod-del-btn').click();
      await expect.poll(() => dialog(page).textContent()).toContain(`删除插件「${name}」？`);
      await page.click('#customModalConfirmBtn');
      await card(page, id!).waitFor({ state: 'detached' });
    }
    expect(await hint(page)).toBe('已删除 骰子（刷新页面后彻底生效）');
    expect(await page.locator('#headerModSlot').getByText('掷骰').count()).toBe(0);
    await page.getByText('还没有插件').waitFor();
    expect(readdirSync(join(shared.server.dataDir, 'mods')).filter((name) => !name.startsWith('.'))).toEqual([]);
  });
});
