/*
 * Opens an old page in front of an updated server and checks how it gets up to date. Through open,
 * each test gives updatedServer a function that ages the page by visit number, and server.visits
 * counts how often the page was fetched. That count tells a reload from a notice that merely waits
 * for the user.
 */
import { afterEach, describe, expect, test } from 'vitest';
import { allStarted, CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';
import { buildOfPage, older, shell, updatedServer } from './updated-server.ts';

describe.skipIf(!CHROMIUM)('a page from before an update', () => {
  const on = stage();
  let server: Awaited<ReturnType<typeof updatedServer>>;
  // Relies on each test calling open, which sets server.
  afterEach(() => server.close());

  async function open(age: (page: string, visit: number) => string) {
    server = await updatedServer(on.server.url, age);
    await on.server.write({
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
      ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: 'sea', messages: [] }]),
    });
    const context = await on.browser.newContext({ baseURL: server.url, viewport: { width: 390, height: 844 } });
    const page = await context.newPage();
    // Locators look things up when used, so this one can be made before the page has gone
    // anywhere.
    return { page, offer: page.getByRole('status').filter({ hasText: '程序更新了' }) };
  }

  test.each([
    ['with its files', older],
    ['without them', shell],
  ])('%s is loaded anew once and no more, even if the browser keeps it', async (_, age) => {
    const { page } = await open(age);
    await page.goto('/');
    await expect.poll(server.visits).toBe(2);
    // The poll ends as soon as the count is 2, so a third load would show only after some time.
    await page.waitForTimeout(8000);
    expect(server.visits()).toBe(2);
  });

  test('waits for what the user is writing, and leads them back to it', async () => {
    // The second visit gets today's page, so the reload has something newer to arrive at.
    const { page, offer } = await open((html, visit) => (visit === 1 ? older(html) : html));
    // The page hears from the server only once the user has written something.
    const written = Promise.withResolvers<void>();
    // page.route catches the page's own requests but not those of a shared worker, so the stream
    // has to come from the page.
    await page.addInitScript(() => Reflect.deleteProperty(window, 'SharedWorker'));
    await page.route('**/api/store/stream*', (route) => written.promise.then(() => route.continue()));
    await page.goto('/');
    await page.locator('.mm-conv-row', { hasText: 'sea' }).click();
    await page.click('#textInput');
    await page.keyboard.type('浪有多高');
    written.resolve();
    await offer.waitFor();
    await page.waitForTimeout(4000);
    expect(server.visits()).toBe(1);

    await offer.getByRole('button', { name: '刷新页面' }).click();
    await expect.poll(() => page.evaluate(buildOfPage).catch(() => '')).not.toBe('older');
    await allStarted(page);
    expect(await page.locator('#textInput').inputValue()).toBe('浪有多高');
    expect(await offer.count()).toBe(0);
  });

  test('a server that has run on since the update is told from a new one', async () => {
    // Only the version changes, as from "2 to "92, while the build stays.
    const { page } = await open((html) => html.replaceAll('data-version="', 'data-version="9'));
    await page.goto('/');
    await page.getByRole('status').getByText('重新启动服务').waitFor();
    expect(server.visits()).toBe(1);
  });
});
