/*
 * Tries the page "我的" as it is on a phone: its rows and the settings they open, the way back,
 * focus and keys, news and changes from elsewhere, and a turn of the screen. Most tests start with
 * openMine, which opens a small touch page and taps the entry in the bar below. The last one opens
 * its page itself, since it has to visit a conversation first. Rows are found by name, and focus
 * is told by the text of the focused element.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { startFakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

/** Each row of "我的", the title of what it opens, and what stands at the top there. */
const ROWS = [
  ['外观与主题', '外观', '#themePickerBox'],
  ['人设与世界观', '人设与世界观', '#characterSettingsSection'],
  ['模型与连接', '模型', '#modelOverviewCards'],
  ['对话偏好', '使用偏好', '#settingChatModel'],
  ['能力与权限', '能力', '#tab-capability'],
  ['记忆整理与检索', '能力', '#memoryRecallSection'],
  ['插件与扩展', '扩展', '#ext-mod'],
  ['我的数据', '我的数据', '#dataSettingsSection'],
  ['访问密码', '访问密码', '#authSettingsSection'],
  ['日志', '日志', '#tab-log'],
  ['版本与更新', '版本与更新', '#updateSettingsSection'],
] as const;

const PHONE = 'Mozilla/5.0 (Linux; Android 15; Phone) Mobile';
const row = (page: Page, name: string) => page.locator('#mobileMine').getByRole('button', { name });
const focused = (page: Page) => page.evaluate(() => document.activeElement!.textContent!.trim());

describe.skipIf(!CHROMIUM)('"我的" on a phone', () => {
  const shared = stage();
  // The options come after the defaults, so a test can replace any of them.
  const openMine = async (options = {}, prepare?: (page: Page) => Promise<unknown>) => {
    const viewport = { width: 360, height: 640 };
    const page = await shared.open({ viewport, hasTouch: true, reducedMotion: 'reduce', ...options }, prepare);
    await page.tap('[data-mobile-nav="mine"]');
    return page;
  };

  test('leads to each part of the settings, and one step back leads to it again', async () => {
    const page = await openMine();
    // 16 px of room on either side
    expect(await row(page, ROWS[0][0]).evaluate(({ clientWidth }) => clientWidth)).toBeGreaterThan(360 - 2 * 16 - 4);
    for (const [name, title, part] of ROWS) {
      await row(page, name).tap();
      await page.getByRole('heading', { name: title, exact: true, level: 2 }).waitFor();
      // Two rows lead to the tab 能力, so the right title is not enough: the part itself has to be
      // in the upper 300 of 640 px. The name is passed along to tell which row failed.
      expect(await page.locator(part).evaluate((element) => element.getBoundingClientRect().top), name).toBeLessThan(
        300,
      );
      await page.getByRole('button', { name: '返回', exact: true }).tap();
      await page.locator('#settingsPanel').waitFor({ state: 'hidden' });
      // Focus is back on the row that was tapped, which may have more text than its name.
      expect(await focused(page), name).toContain(name);
    }
    // A plug-in opens the settings where the user has left them, with the whole tab.
    await page.evaluate('OstrelHost.openAppSettings()');
    await page.getByRole('heading', { name: '高级设置', level: 2 }).waitFor();
    await page.keyboard.press('Escape');
    // The settings must be gone before the next Escape, which is meant for the page beneath them.
    await page.locator('#settingsPanel').waitFor({ state: 'hidden' });

    await page.keyboard.press('Escape');
    await page.locator('#mobileMine').waitFor({ state: 'hidden' });
    expect(await focused(page)).toBe('我的');
  });

  test('leads to what the persona may do on the computer, also from a phone’s browser', async () => {
    const page = await openMine({ userAgent: PHONE });
    await row(page, '能力与权限').tap();
    await page.getByRole('radiogroup', { name: 'AI 权限' }).getByRole('radio', { name: '关闭' }).tap();
    const stored = () => page.evaluate(() => JSON.parse(window.Store.getItem('ostrel_open_settings')!).agentAccess);
    // Asked again until it holds, as the setting may be stored a little after the tap.
    await expect.poll(stored).toBe('off');
  });

  test('keeps the keys to itself and to the bar below it', async () => {
    const page = await openMine();
    // A set keeps the order of first entry, so the comparison below also shows that the keys come
    // to the page before the bar.
    const stops = new Set<string>();
    // Forty presses, more than one round if the stops are few, so that focus has the chance to
    // leave.
    for (let stop = 0; stop < 40; stop += 1) {
      await page.keyboard.press('Tab');
      const place = () => document.activeElement!.closest('#mobileMine, #mobileNav, body')!.id;
      stops.add(await page.evaluate(place));
    }
    // Between the last stop and the first, the browser focuses the page itself.
    expect([...stops].filter(Boolean)).toEqual(['mobileMine', 'mobileNav']);
  });

  test('shows the announcements above it, and what the user has changed', async () => {
    // Those that come with the program end one day.
    const items = [{ id: 'new', title: '新版本', content: '来了。' }];
    // Replaces the announcements with one of the test's own, whatever the program brings along.
    const page = await openMine({}, (opened) =>
      opened.route('**/announcements.json', (route) => route.fulfill({ json: items })),
    );
    const news = row(page, '公告');
    await news.getByText('新', { exact: true }).waitFor();
    await news.tap();
    await page.getByRole('dialog', { name: '公告' }).getByRole('button', { name: '收起' }).tap();
    expect(await news.getByText('新', { exact: true }).count()).toBe(0);

    await row(page, '旅人').tap();
    // The first character takes two UTF-16 units. An avatar cut by units would show half of it.
    await page.getByLabel('称呼').fill('𠮷野');
    await page.keyboard.press('Enter');
    await row(page, '𠮷野').waitFor();
    expect(await page.textContent('.mm-avatar')).toBe('𠮷');

    // Another device adds a conversation.
    await shared.server.write({ ostrel_open_conversations: '[{"id":"sea","title":"雾港","messages":[]}]' });
    await row(page, '1对话').waitFor();
  });

  test('a section that is open when the phone is turned stands beside the list of tabs', async () => {
    const page = await openMine();
    await row(page, '访问密码').tap();
    // Half an entry, to see that the turn moves the section with its input and doesn't build an
    // empty one.
    await page.getByPlaceholder('再输一次').fill('half');
    await page.setViewportSize({ width: 1200, height: 600 });
    await page.getByRole('button', { name: '← 返回' }).click();
    await page.locator('#tab-advanced').getByPlaceholder('再输一次').waitFor();
    expect(await page.getByPlaceholder('再输一次').inputValue()).toBe('half');
    await page.getByRole('button', { name: '关闭设置' }).click();
    await page.locator('#initialTextInput').waitFor();
  });

  test('has her think of the conversation that the user has left for it', async () => {
    const provider = await startFakeProvider();
    provider.answer(speaks({ text: '她爱猫' }));
    // Each conversation has one message of its own, whose text shows in a request which of the two
    // was meant.
    const talk = (id: string, text: string) => ({ id, title: id, messages: [{ id: `${id}-1`, role: 'user', text }] });
    const chatProviders = [{ id: 'p', baseUrl: provider.url, model: 'm' }];
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true, chatProviders }),
      ostrel_open_conversations: JSON.stringify([talk('later', '我在看海'), talk('cat', '我养猫')]),
    });
    const page = await shared.open({ viewport: { width: 390, height: 844 }, hasTouch: true, userAgent: PHONE });
    // The second in the list is opened, so that the conversation just left differs from the first
    // one.
    await page.tap('[data-conv-id="cat"]');
    // No user goes back before the page has noted where they are.
    await page.waitForFunction(() => history.state.ostrelIndex > 0);
    await page.goBack();
    await page.tap('[data-mobile-nav="mine"]');
    // Empties the record as it reads, so each call tells only of the requests since the last. A
    // request with neither text gives undefined.
    const asked = () => provider.requests.splice(0).map(({ body }) => /我养猫|我在看海/.exec(body)?.[0]);

    await page.tap('.mm-profile');
    await page.getByRole('button', { name: '让欧丝翠更新印象' }).tap();
    await page.locator('#profileImpressionText').getByText('她爱猫').waitFor();
    expect(asked()).toEqual(['我养猫']);
    await page.tap('#profileCloseBtn');

    await row(page, '记忆整理与检索').tap();
    await page.getByRole('button', { name: '立即整理记忆' }).tap();
    await page.getByRole('dialog', { name: '记忆整理' }).waitFor();
    // Only the first request is looked at, while the impression above had to come from exactly
    // one.
    expect(asked()[0]).toBe('我养猫');
    await provider.close();
  });
});
