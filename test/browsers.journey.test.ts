import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { BROWSERS, launch, type AnyBrowser, type AnyPage, type BrowserName } from './any-browser.ts';
import { serverProcess, type ServerProcess } from './server-process.ts';

describe.each(Object.keys(BROWSERS) as BrowserName[])('in %s', (name) => {
  describe.skipIf(!BROWSERS[name])('the page', () => {
    let server: ServerProcess;
    let browser: AnyBrowser;
    let page: AnyPage;
    beforeAll(async () => {
      [server, browser] = await Promise.all([serverProcess(), launch(name)]);
      page = await browser.newPage();
    });
    afterAll(async () => {
      await page?.close();
      await browser?.close();
      await server?.end();
    });

    test('sends what is typed', async () => {
      await page.goto(server.url);
      await page.click('#announcementConfirmBtn');
      await page.click('#initialTextInput');
      await page.type('hello');
      await page.key('Enter');
      await page.until(() => document.querySelector('.message-item-user')?.textContent?.includes('hello'));
      expect(await page.evaluate(() => matchMedia('(hover: hover)').matches)).toBe(true);
      await page.wheel(100);
    });
  });
});
