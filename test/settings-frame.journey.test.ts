/*
 * Drives the settings panel in a real browser: its tabs, the branch of extension pages under one
 * of them, the count of skills and the selects with a list of their own. Each test opens a fresh
 * page through `openSettings` and works on the server that `stage` shares between them. The
 * helpers at the top find tabs and panels by selector, and `shown` reduces what is visible to a
 * list of ids.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

const tab = (page: Page, name: string) => page.locator(`[data-settings-tab="tab-${name}"]`);
const branch = (page: Page) => page.locator('.ext-nav-children');
/**
 * Reads the panels at once, without waiting for any to appear. The ids come in document order,
 * which is why 'tab-mods' stands before 'ext-mcp' in the expectations.
 */
const shown = (page: Page) =>
  page.locator(':is(.settings-tab-panel, .ext-panel):visible').evaluateAll((panels) => panels.map(({ id }) => id));

describe.skipIf(!CHROMIUM)('the settings panel', () => {
  const shared = stage();
  const openSettings = async (width: number) => {
    const page = await shared.open({ viewport: { width, height: 800 }, reducedMotion: 'reduce' });
    await page.click('#headerSettingsBtn');
    return page;
  };

  test('shows one tab at a time and remembers the page of the extensions', async () => {
    const page = await openSettings(1280);
    // The page behind the panel is inert.
    const behind = page.locator('#initialTextInput');
    await behind.waitFor({ state: 'hidden' });
    expect(await shown(page)).toEqual(['tab-appearance']);
    await tab(page, 'mods').click();
    const [button, menu] = await Promise.all([tab(page, 'mods').boundingBox(), branch(page).boundingBox()]);
    // The gap between the lower edge of the button and the top of the menu: with a button at 200
    // that is 40 high and a menu at 244, it is 4.
    expect(menu!.y - button!.y - button!.height).toBeLessThan(10);
    await branch(page).getByText('MCP').click();
    expect(await shown(page)).toEqual(['tab-mods', 'ext-mcp']);
    expect(await branch(page).isVisible()).toBe(true);
    // A second press on the open tab folds its branch. Coming back from another tab has to unfold
    // it again, with the MCP page still chosen.
    await tab(page, 'mods').click();
    await branch(page).waitFor({ state: 'hidden' });

    await tab(page, 'log').click();
    expect(await shown(page)).toEqual(['tab-log']);
    await tab(page, 'mods').click();
    expect([await shown(page), await branch(page).isVisible()]).toEqual([['tab-mods', 'ext-mcp'], true]);

    await page.keyboard.press('Escape');
    await behind.waitFor();
    expect(await page.isVisible('#settingsPanel')).toBe(false);
    await page.click('#headerSettingsBtn');
    await branch(page).waitFor();
  });

  test('the counts beside the backup follow what was installed since the settings have opened', async () => {
    const page = await openSettings(1280);
    const folder = join(shared.server.dataDir, 'skills/tea');
    // Not recursive, so it fails unless the server has already made `skills`. The skill is written
    // after the settings have opened: a count taken at that moment would miss it.
    await mkdir(folder);
    await writeFile(join(folder, 'SKILL.md'), '---\nname: 泡茶\n---\n');
    await tab(page, 'advanced').click();
    await page.getByText('技能 1 个').waitFor();
  });

  test('a select opens a list of its own for a press, and works by keys as ever', async () => {
    const page = await openSettings(1280);
    await tab(page, 'character').click();
    // A new preset makes sure that there is a second option to move to.
    await page.click('#ccPresetNew');
    await page.getByRole('dialog').getByText('确定').click();
    const select = page.locator('#ccPresetSelect');
    const list = page.getByRole('listbox').and(page.locator('.cselect-panel'));
    const [first, second] = await select
      .locator('option')
      .evaluateAll((options) => options.map((option) => (option as HTMLOptionElement).value));
    await select.click();
    await list.getByRole('option').first().click();
    expect([await select.inputValue(), await page.inputValue('#ccName')]).toEqual([first, '欧丝翠']);

    await select.click();
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    // A role locator passes over hidden elements, so a count of 0 means that the list is closed,
    // whether it was removed or hidden.
    expect([await select.inputValue(), await list.count()]).toEqual([second, 0]);
    await select.click();
    // Escape may close the list alone; the panel around it has to stay.
    await page.keyboard.press('Escape');
    expect([await list.count(), await page.isVisible('#settingsPanel')]).toEqual([0, true]);

    await select.focus();
    // With the focus on the select and no list open, the arrow changes the value directly, from
    // the second back to the first.
    await page.keyboard.press('ArrowUp');
    expect([await select.inputValue(), await list.count()]).toEqual([first, 0]);
  });

  test('open again after a plug-in has hidden them by their class alone', async () => {
    const page = await openSettings(1280);
    // Sets the class from outside, so the panel's own way of closing does not run.
    await page.evaluate(() => document.getElementById('settingsOverlay')!.classList.add('hidden'));
    await page.click('#headerSettingsBtn');
    await page.locator('#settingsPanel').waitFor();
  });
});
