import type { Page } from 'playwright-core';

/** The rows of "我的" through which a narrow page leads to the tabs of the settings. */
const ROWS = {
  'tab-appearance': '外观与主题',
  'tab-model': '模型与连接',
  'tab-mods': '插件与扩展',
} as const;

export const isNarrow = (page: Page) => page.viewportSize()!.width <= 980;

/** Opens the settings at a tab, as the user does from the home view or, on a wide page, from anywhere. */
export async function openSettingsTab(page: Page, tab: keyof typeof ROWS) {
  if (isNarrow(page)) {
    await page.click('[data-mobile-nav="mine"]');
    await page.getByRole('button', { name: ROWS[tab] }).click();
  } else {
    await page.click('#headerSettingsBtn');
    await page.click(`[data-settings-tab="${tab}"]`);
  }
}

/** Sets up a chat service on a wide page, and closes the settings. */
export async function addDeepSeek(page: Page, key: string) {
  await openSettingsTab(page, 'tab-model');
  await page.click('[data-model-view="providers"]');
  await page.click('[data-model-add="chat"]');
  await page.click('[data-ma-preset="deepseek"]');
  await page.fill('[data-ma-key]', key);
  await page.click('[data-ma-submit]');
  await page.getByText('已添加').waitFor();
  await page.click('#closeSettings');
}
