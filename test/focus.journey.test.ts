import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

/** Goes round the page with Tab, and names the stops at which something else covers what has the focus. */
async function coveredStops(page: Page): Promise<string[]> {
  const covered = new Set<string>();
  for (let stop = 0; stop < 24; stop++) {
    await page.keyboard.press('Tab');
    const name = await page.evaluate(() => {
      const focused = document.activeElement!;
      const { left, top } = focused.getBoundingClientRect();
      return focused.contains(document.elementFromPoint(left + 8, top + 8)) ? '' : focused.id || focused.outerHTML;
    });
    if (name) covered.add(name);
  }
  return [...covered];
}

describe.skipIf(!CHROMIUM)('whoever uses the keyboard alone', () => {
  const { open } = stage();

  test.each([
    ['wide', 1280],
    ['narrow', 640],
  ])('sees where the focus is, on a %s page and in each layer above it', async (shape, width) => {
    const page = await open({ viewport: { width, height: 900 }, reducedMotion: 'reduce' });
    expect(await coveredStops(page)).toEqual([]);

    if (shape === 'narrow') {
      await page.click('#showSidebar');
      expect(await coveredStops(page)).toEqual([]);
    }
    await page.click('#railProfileBtn');
    expect(await coveredStops(page)).toEqual([]);
    await page.setInputFiles('#profileAvatarInput', { name: 'note.txt', mimeType: 'text/plain', buffer: Buffer.from('') });
    await page.getByRole('dialog', { name: '头像更换失败' }).waitFor();
    expect(await coveredStops(page)).toEqual([]);
    await page.getByText('确定').click();
    await page.keyboard.press('Escape');
    if (shape === 'narrow') await page.keyboard.press('Escape');

    await page.click('#headerSettingsBtn');
    expect(await coveredStops(page)).toEqual([]);
  });
});
