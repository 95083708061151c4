/*
 * Follows one reminder from the model's promise to its arrival, in several pages of a real
 * browser, with a server and a fake provider behind them. The mark in the model's reply becomes a
 * stored task; once that is due, one page claims it and asks the provider for the words, and the
 * other pages show them too. Two clocks matter: fast-forwarding moves only the pages' clock, while
 * the server goes by real time. So the test first shows a claim that comes too early, then puts
 * the stored time into the past and lets the pages try again.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ROUTES } from '../common/protocol/routes.ts';
import { CHROMIUM, openPage, until } from './browser.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { addDeepSeek } from './settings-panel.ts';
import { stage } from './stage.ts';

const said = (page: Page) => page.locator('.message-item .whitespace-pre-wrap').allTextContents();

describe.skipIf(!CHROMIUM)('a reminder', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  // The address is read inside a function because `provider` has no value until `beforeAll` has
  // run.
  const on = stage(() => ({ OSTREL_ADDRESSES: JSON.stringify({ deepseek: provider.url }) }));

  test('is promised in one page and comes once, in all of them, when the server’s clock says so', async () => {
    const context = await on.browser.newContext({ baseURL: on.server.url });
    await context.clock.install();
    const page = await openPage(context);
    await addDeepSeek(page, 'sk-secret');

    // The part in brackets makes the task and is cut from what is shown: the pages later list this
    // reply as 好，记下了。 alone.
    provider.answer(speaks({ text: '好，记下了。[任务:30分钟后 提醒我喝水]' }));
    await page.click('#initialTextInput');
    await page.keyboard.type('半小时后提醒我喝水');
    await page.keyboard.press('Enter');
    const notice = page.getByRole('dialog', { name: '定时任务' });
    await notice.getByText('已为你创建 1 个定时任务').waitFor();
    await notice.getByText('确定').click();
    await until(async () => (await on.server.stored()).ostrel_open_tasks?.includes('提醒我喝水') === true);

    const pages = [page, await openPage(context)];
    // This one is in another conversation, and never the one that writes the reminder.
    const elsewhere = await openPage(context);
    // This page gets the answer of a claim that came too early, whatever the server would say, so
    // it can never take the task.
    await elsewhere.route(`**${ROUTES.claimTask}`, (route) => route.fulfill({ json: { ok: true, holdsMs: 0 } }));
    await elsewhere.click('#showSidebar');
    await elsewhere.click('#newConversationBtn');
    const forwarded = Promise.withResolvers<void>();
    provider.answer(async (request, response) => {
      // Where the clock goes forward later, the notice would be over at once.
      await forwarded.promise;
      await speaks({ text: '该喝水啦。' })(request, response);
    });
    const before = provider.requests.length;
    // The wait begins before the clock moves, or the response could be over before anyone listens.
    const refused = page.waitForResponse(`**${ROUTES.claimTask}`);
    await context.clock.fastForward('31:00');
    expect(await (await refused).json()).toEqual({ ok: true, holdsMs: 0 });

    const [task] = JSON.parse((await on.server.stored()).ostrel_open_tasks!);
    // A minute ago in real time, so the server now counts the task as due.
    const nextAt = Date.now() - 60_000;
    await on.server.write({ ostrel_open_tasks: JSON.stringify([{ ...task, nextAt }]) });
    const planned = () => window.Store.getItem('ostrel_open_tasks');
    // The pages must know the new time before their clock moves on, as their next try depends on
    // it.
    for (const each of pages) await until(async () => (await each.evaluate(planned))!.includes(String(nextAt)));
    await context.clock.fastForward('00:31');
    forwarded.resolve();
    for (const each of pages)
      await expect.poll(() => said(each)).toEqual(['半小时后提醒我喝水', '好，记下了。', '该喝水啦。']);
    await elsewhere.getByText(/^欧丝翠在「.+」里：该喝水啦。$/).click();
    await expect.poll(() => said(elsewhere)).toContain('该喝水啦。');
    // Five more minutes give a second request the chance to show itself; a difference of 1 means
    // that the pages didn't each ask.
    await context.clock.fastForward('05:00');
    expect(provider.requests.length - before).toBe(1);
    expect((await on.server.stored()).ostrel_open_tasks).toBe('[]');
  });
});
