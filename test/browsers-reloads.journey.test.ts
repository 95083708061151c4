/*
 * Checks in each browser what two pages, or a page and its successor, learn of one another: a new
 * name, a reply under way, a newer build. Two pages have profiles of their own, so what one shows
 * of the other has come through the server.
 */
import { expect, test } from 'vitest';
import { isWhole, until } from './browser.ts';
import { inEachBrowser, shows, writeIn } from './browsers-stage.ts';
import { silence } from './fake-provider.ts';
import { buildOfPage, older, shell, updatedServer } from './updated-server.ts';

inEachBrowser((stage) => {
  const { newPage, open } = stage;

  test('shows a row’s buttons to the mouse, and another browser the new name', async () => {
    const [page, other] = await Promise.all([open(), open()]);
    await page.point('[data-conv-id="sea"]');
    await page.click('[data-conv-id="sea"] [data-action="rename"]');
    // Keys go to whatever has the focus, so typing waits for the dialog's field.
    await page.until(() => document.activeElement?.id === 'customModalPlainInput');
    await page.type('sky');
    await page.key('Enter');
    await shows(other, '[data-conv-id="sea"] .conv-title', 'sky');
  });

  test('asks nobody twice when it is loaded anew in mid-thought, nor lets another page do so before', async () => {
    const [page, other] = await Promise.all([open(), open()]);
    const before = stage.provider.requests.length;
    stage.provider.answer(silence);
    await writeIn(page, 'sea');
    await until(() => stage.provider.requests.length > before);
    await other.click('[data-conv-id="sea"]');
    await shows(other, '#historyEnd', '正在别处回复…');
    await page.goto(stage.server.url);
    await Promise.all([page, other].map((each) => shows(each, '.resend-line', '重新发送')));
    // An array must match in length too, so a second request from either page would fail this.
    expect(stage.provider.requests.slice(before)).toMatchObject([{ abandoned: true }]);
  });

  test.each([
    ['with its files', older],
    ['without them', shell],
  ])('gives way to the new one after an update, %s', async (_, age) => {
    // Only the first visit gets the aged page; two visits in all mean that it was replaced once
    // and then stayed.
    const updated = await updatedServer(stage.server.url, (html, visit) => (visit === 1 ? age(html) : html));
    const page = await newPage();
    await page.goto(updated.url);
    // While it is being replaced, the page answers nothing.
    const build = () => page.evaluate(buildOfPage).catch(() => 'older');
    await until(async () => (await build()) !== 'older');
    await page.until(isWhole);
    expect(updated.visits()).toBe(2);
    updated.close();
  });
});
