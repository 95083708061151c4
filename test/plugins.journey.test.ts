import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { HostApiGroup } from '../client/plugins/host/api/groups.ts';
import type { ModListItem } from '../client/plugins/host/index.ts';
import { REFUSED_EXTENSIONS } from '../common/plugins/package.ts';
import { zip } from '../store/zip.ts';
import { CHROMIUM, allStarted } from './browser.ts';
import { startFakeProvider, stream, type FakeProvider } from './fake-provider.ts';
import { message } from './messages.ts';
import { speaks } from './provider-dialects.ts';
import { sampleFiles } from './sample-plugins.ts';
import { openSettingsTab } from './settings-panel.ts';
import { stage } from './stage.ts';

const ROWS = 400;
const WIDE = { viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' } as const;
const NARROW = { viewport: { width: 390, height: 844 }, reducedMotion: 'reduce', hasTouch: true } as const;

const GROUPS: Record<HostApiGroup, true> = {
  core: true,
  theme: true,
  achievements: true,
  dragSort: true,
  openFolder: true,
  desktopWindow: true,
  appUi: true,
};

const header = (page: Page, label: string) => page.locator('#headerModSlot').getByText(label);
const lastRoll = (page: Page) => page.locator('#sidebarModSlot .tabletop-last');
const newest = (page: Page) => page.locator('.message-item').last();
const replied = (page: Page) => expect.poll(() => newest(page).textContent()).toContain('我记下了。');
const settingsWindow = (page: Page) => page.getByRole('dialog', { name: '跑团桌 · 设置' });
const row = (page: Page, id: string) => page.locator(`#msg-${id}`);
const check = (page: Page, id: string) => row(page, id).getByText('检定');
async function setEnabled(page: Page, id: string, on: boolean) {
  // A page that has just opened may still be looking for its plug-ins.
  await page.waitForFunction(`OstrelMods.list().some((mod) => mod.id === '${id}')`);
  expect(await page.evaluate(`OstrelMods.setEnabled('${id}', ${on})`)).toBe(true);
}
const isAboveEnd = () => {
  const { scrollHeight, clientHeight, scrollTop } = document.getElementById('conversationHistory')!;
  return scrollHeight - clientHeight - scrollTop > 400;
};
const openWindow = (page: Page, id: string) => page.evaluate(`OstrelMods.openModSettings('${id}')`);

/** Each plug-in's state, and why it isn't running. */
async function states(page: Page): Promise<Record<string, string>> {
  const list = await page.evaluate<ModListItem[]>('OstrelMods.list()');
  return Object.fromEntries(list.map(({ id, state, error }) => [id, error ? `${state}: ${error}` : state]));
}

describe.skipIf(!CHROMIUM)('plug-ins', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  beforeEach(async () => {
    provider.answer(speaks({ text: '我记下了。' }));
    const messages = Array.from({ length: ROWS }, (_, at) => message(`m${at}`, at % 2 ? 'ai' : 'user'));
    const records = {
      ostrel_open_conversations: [{ id: 'trip', title: '雾港', messages }],
      ostrel_open_current_conv: 'trip',
      ostrel_open_settings: {
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      },
    };
    const data = Object.entries(records).map(([key, value]) => [
      key,
      typeof value === 'string' ? value : JSON.stringify(value),
    ]);
    await shared.server.write(Object.fromEntries(data));
  });

  /** Uploads a package, as the settings do. */
  async function upload(page: Page, id: string, files: Record<string, string | Uint8Array>) {
    const reply = await fetch(`${shared.server.url}/api/plugins/install?name=${id}.zip`, {
      method: 'POST',
      headers: { 'content-type': 'application/zip' },
      body: zip(files),
    });
    expect(await reply.json()).toMatchObject({ ok: true, id });
    await page.evaluate('OstrelMods.reload()');
  }

  const uploadSample = (page: Page, id: string) => upload(page, id, sampleFiles(id));

  test('what docs/plugins.md shows works, and it names all that there is', async () => {
    const guide = await readFile(join(import.meta.dirname, '../docs/plugins.md'), 'utf8');
    const examples = [...guide.matchAll(/```js\n(OstrelMods\.register\('(\w+)'.*?)```/gs)];
    for (const [, code, name] of examples) {
      const folder = join(shared.server.dataDir, 'mods', name!);
      await mkdir(folder, { recursive: true });
      await writeFile(join(folder, 'index.js'), code!);
    }
    const page = await shared.open(WIDE);
    for (const [, , name] of examples) await setEnabled(page, name!, true);
    await header(page, '换个话题').click();
    await replied(page);
    expect(await page.locator('.message-item-user').last().textContent()).toMatch(/故?事吧|去哪里|家乡/);
    await expect.poll(() => page.textContent('#sidebarModSlot')).toMatch(/\d:\d\d:\d\d/);

    expect(await page.evaluate(`OstrelOps.invoke('flip_coin', { heads: '出门' })`)).toEqual({
      ok: true,
      text: expect.stringContaining('出门'),
    });
    const functions = [...guide.matchAll(/\bOstrel\w+\.\w+(?=\()/g)].map(String);
    expect(await page.evaluate<string[]>(`[${functions}].map((each) => typeof each)`)).toEqual(
      functions.map(() => 'function'),
    );
    const [, fields] = /\| `define` 的字段.*\n\|.*\n((?:\|.*\n)+)/.exec(guide)!;
    const told = [...fields!.matchAll(/(?<=^\|[^|]*`)\w+(?=`)/gm)].map(String);
    expect(told).toContain('tool');
    expect(await page.evaluate(`Object.keys(OstrelOps.resolve('flip_coin'))`)).toEqual(expect.arrayContaining(told));

    await upload(page, 'curious', {
      'manifest.json': JSON.stringify({ capabilities: Object.keys(GROUPS), defaultEnabled: true }),
      'index.js': `OstrelMods.register('curious', (host) => ({ host }))`,
    });
    const names = await page.evaluate<string[]>(`(() => {
      const { host } = OstrelMods._registry.get('curious').api;
      const isGroup = (value) => Object.getPrototypeOf(Object(value)) === Object.prototype;
      const members = (object, path) =>
        Object.keys(object).flatMap((key) => (isGroup(object[key]) ? members(object[key], path + key + '.') : path + key));
      return [...members(host, 'host.'), ...host.slots(), ...host.grantedGroups().filter((name) => name !== 'core')];
    })()`);
    expect(names.length).toBeGreaterThan(60);
    expect([...names, ...REFUSED_EXTENSIONS].filter((name) => !new RegExp(`\`${name}\\b`).test(guide))).toEqual([]);
  });

  test('from the upload to a game with her, on two pages', async () => {
    const page = await shared.open(WIDE);
    await uploadSample(page, 'dice');
    await uploadSample(page, 'tabletop');
    await setEnabled(page, 'tabletop', true);
    expect(await states(page)).toMatchObject({ dice: 'ready', tabletop: 'ready' });

    await header(page, '掷骰').click();
    await page.click('#showSidebar');
    await lastRoll(page)
      .getByText(/上次：6 面骰/)
      .waitFor();
    await page.getByText('掷给她看').click();
    await replied(page);
    expect(provider.requests.at(-1)!.body).toMatch(/用户在跑团.*我掷出了 \d 点/s);

    // In a reply that came after the plug-in, and far up in the history.
    await newest(page).hover();
    await newest(page).getByText('检定').click();
    await page.getByRole('dialog', { name: '检定' }).getByText('确定').click();
    expect(await newest(page).getByText('已收藏').count()).toBe(0);
    await row(page, 'm9').scrollIntoViewIfNeeded();
    await check(page, 'm9').waitFor({ state: 'attached' });
    await setEnabled(page, 'tabletop', false);
    expect(await page.locator('body [data-mod="tabletop"]').count()).toBe(0);
    await setEnabled(page, 'tabletop', true);
    await check(page, 'm9').waitFor({ state: 'attached' });
    expect(await check(page, 'm9').count()).toBe(1);

    // Each way out of its window saves, also to that of another plug-in.
    await upload(page, 'lamp', {
      'index.js': `OstrelMods.register('lamp', (host) => {
        host.slot('settings.modal', { id: 'lamp', render: (pane) => pane.append('亮度') });
      })`,
    });
    await setEnabled(page, 'lamp', true);
    for (const [sides, leave] of [
      ['8', () => page.keyboard.press('Escape')],
      ['12', () => page.mouse.click(20, 400)],
      ['20', () => settingsWindow(page).getByLabel('关闭').click()],
      ['30', () => openWindow(page, 'lamp').then(() => page.keyboard.press('Escape'))],
    ] as const) {
      await openWindow(page, 'tabletop');
      await settingsWindow(page).getByLabel('骰子面数').fill(sides);
      await leave();
      await settingsWindow(page).waitFor({ state: 'hidden' });
      await header(page, '掷骰').click();
      await lastRoll(page).getByText(`上次：${sides} 面骰`).waitFor();
    }

    const phone = await shared.open(NARROW);
    await header(phone, '掷骰').click();
    await openWindow(phone, 'tabletop');
    await expect.poll(() => settingsWindow(phone).getByLabel('骰子面数').inputValue()).toBe('30');
    await phone.keyboard.press('Escape');
    expect(await check(phone, `m${ROWS - 1}`).isVisible()).toBe(true);
    await phone.click('#mobileBackBtn');
    await openSettingsTab(phone, 'tab-mods');
    await phone.getByRole('button', { name: '打开这个插件的设置分栏' }).click();
    await phone.getByText('点数越大越好').waitFor();
    await phone.getByRole('button', { name: '返回' }).click();
    await phone.getByText('插件（Mod）').waitFor();

    await page.click('#headerSettingsBtn');
    const tabs = await page.locator('#settingsTabNav > *').allTextContents();
    expect(tabs.slice(-2)).toEqual(['跑团规则', '更改即时保存']);
    expect(await page.getByText('点数越大越好').count()).toBe(0);
    await page.getByText('绿绒桌面').click();
    const ground = () => page.evaluate(`getComputedStyle(document.documentElement).getPropertyValue('--rd-bg').trim()`);
    expect(await ground()).toBe('#e9f0e6');
    await page.reload();
    await allStarted(page);
    expect(await ground()).toBe('#e9f0e6');
  });

  test('however many buttons there are, the user can write and reaches each', async () => {
    const page = await shared.open(WIDE);
    await upload(page, 'keys', {
      'index.js': `OstrelMods.register('keys', (host) => {
        const addTo = (box, at) => box.insertAdjacentHTML('beforeend', '<button type="button">按钮 ' + at + '</button>');
        for (let at = 0; at < 20; at += 1) {
          host.slot('composer.actions', { id: 'b' + at, render: (box) => addTo(box, at) });
          host.slot('chat.message.actions', { id: 'm' + at, render: (box) => addTo(box, at) });
        }
      })`,
    });
    await setEnabled(page, 'keys', true);
    for (const size of [WIDE.viewport, NARROW.viewport]) {
      await page.setViewportSize(size);
      expect((await page.locator('#textInput').boundingBox())!.width).toBeGreaterThan(250);
      for (const place of [page.locator('.conversation-composer'), newest(page)]) {
        await place.hover();
        await place.getByText('按钮 19').click();
      }
      const microphone = (await page.locator('.conversation-composer .mic-btn').boundingBox())!;
      expect(microphone.x + microphone.width).toBeLessThan(size.width);
    }
  });

  test('whoever reads a reply to its end sees it once, though a plug-in has put its own text in place', async () => {
    const page = await shared.open(WIDE);
    await upload(page, 'scroll', {
      'index.js': `OstrelMods.register('scroll', (host) =>
        host.slot('chat.message.actions', {
          id: 'own',
          render: (box) => box.closest('.message-item').querySelector('.whitespace-pre-wrap')?.replaceWith('羊皮纸'),
        }))`,
    });
    await setEnabled(page, 'scroll', true);
    const text = '先把茶喝完。'.repeat(1000);
    const written = Promise.withResolvers<void>();
    const piece = `data: ${JSON.stringify({ choices: [{ delta: { content: text } }] })}\n\n`;
    provider.answer(stream([piece, written.promise, 'data: [DONE]\n\n']));
    await page.click('#textInput');
    await page.keyboard.insertText('说吧');
    await page.keyboard.press('Enter');
    const preview = page.locator('#streaming-reply-text');
    await expect.poll(() => preview.textContent()).toBe(text);
    await preview.hover();
    await page.mouse.wheel(0, -500);
    await expect.poll(() => page.evaluate(isAboveEnd)).toBe(true);

    written.resolve();
    await preview.waitFor({ state: 'detached' });
    expect(await newest(page).textContent()).toContain('羊皮纸');
  });

  test('the page keeps the names by which older plug-ins find its parts', async () => {
    const page = await shared.open(NARROW);
    await page.click('#mobileBackBtn');
    expect(await page.locator('#mobileQuoteCard [data-act-fav]').count()).toBe(1);
    const unfiled = page.getByRole('button', { name: /^未分类/ });
    await unfiled.click();
    await page.waitForSelector('.mm-sec.is-collapsed');
    await page.evaluate(`__ostrelExpandConvFolder('__unfiled__')`);
    await page.locator('.mm-conv-row').click();

    await page.evaluate(`OstrelHost.state.conversations[0].title = '雨'; syncConvFilterLabels()`);
    expect(await page.locator('.conv-filter-label').textContent()).toBe('雨');
    expect(await page.locator('.memory-view-tabs').textContent()).toContain('日记');

    await page.click('#mobileBackBtn');
    await page.click('[data-mobile-nav="mine"]');
    expect(await page.locator('#mmThemeDesc').textContent()).toMatch(/ · 共 \d+ 套$/);
    expect(await page.locator('#mmModelSummary').textContent()).toMatch(/^1 个提供商/);
  });

  test('one that fails is switched off and says why, and the others go on', async () => {
    const page = await shared.open(WIDE);
    await uploadSample(page, 'dice');
    await uploadSample(page, 'tabletop');
    await uploadSample(page, 'clumsy');
    await setEnabled(page, 'tabletop', true);
    await page.evaluate(`localStorage.setItem('clumsy', 'callbacks')`);
    await setEnabled(page, 'clumsy', true);
    for (let press = 0; press < 5; press += 1) await header(page, '杯子').click();
    await header(page, '杯子').waitFor({ state: 'detached' });
    expect((await states(page)).clumsy).toMatch(/^error: .*又打翻了/);

    // Mended, it starts anew.
    await page.evaluate(`localStorage.removeItem('clumsy')`);
    await setEnabled(page, 'clumsy', true);
    await header(page, '杯子').click();
    expect(await states(page)).toMatchObject({ clumsy: 'ready', tabletop: 'ready' });

    await upload(page, 'late', { 'index.js': `OstrelMods.register('late', () => {})` });
    await shared.server.kill();
    await setEnabled(page, 'late', true);
    expect((await states(page)).late).toMatch(/^error: 脚本加载失败/);
    await header(page, '掷骰').click();
    expect(await lastRoll(page).textContent()).toMatch(/上次：/);
    await shared.server.start();
    await setEnabled(page, 'late', true);
    expect(await states(page)).toMatchObject({ late: 'ready', tabletop: 'ready' });

    // The user may load the page anew as often as they like.
    for (let times = 0; times < 5; times += 1) {
      await page.reload();
      await page.waitForFunction(`window.OstrelMods?.find('late')?.state === 'ready'`);
    }
  });
});
