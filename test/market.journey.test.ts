/*
 * Takes one plug-in through its whole life in a browser: found in the market, installed with its
 * dependency, switched on, used, updated and deleted, once on a wide page and once on a narrow
 * one. The steps share a single page and each relies on what the one before it left, so their
 * order matters. The newer version comes from a second store, which otherStore builds from a
 * changed copy of the plug-ins and serves on this machine until the test ends.
 */
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { describe, expect, onTestFinished, test } from 'vitest';
import { packStore, PLUGINS } from '../store/pack.ts';
import { CHROMIUM, allStarted } from './browser.ts';
import { openSettingsTab } from './settings-panel.ts';
import { stage } from './stage.ts';

/** Somebody else's store, with a newer bottle. Returns the address of its index. */
async function otherStore(): Promise<string> {
  const plugins = mkdtempSync(join(tmpdir(), 'ostrel-store-'));
  onTestFinished(() => rmSync(plugins, { recursive: true }));
  cpSync(PLUGINS, plugins, { recursive: true });
  // Each row is a file, a text in it and the text to put there. `replace` leaves a file as it is
  // when the old text is absent, without an error, so these have to match the plug-in's source
  // exactly.
  for (const [file, old, now] of [
    ['manifest.json', '"version": "1.0.0"', '"version": "1.1.0"'],
    ['index.js', '许个愿，按回车', '再许一个愿'],
  ] as const) {
    const path = join(plugins, 'wishes', file);
    writeFileSync(path, readFileSync(path, 'utf8').replace(old, now));
  }
  // Packed only after the edits, so that the index and files offered are those of 1.1.0.
  const files = packStore(plugins);
  const server = createServer(({ url = '' }, reply) => {
    // The pack is looked up by the path below /shared/, so "/shared/index.json" gives
    // "index.json". Unknown names get a 404. The store has a port of its own, so a page from
    // elsewhere can read the reply only with the header for other origins.
    const file = files.get(url.slice('/shared/'.length));
    reply.writeHead(file ? 200 : 404, { 'access-control-allow-origin': '*' }).end(file);
  });
  // Port 0 has the system choose a free one. It is known only once the server listens, so the
  // address must not be read earlier.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/shared/index.json`;
}

const market = (page: Page) => page.getByRole('dialog', { name: '插件市场' });
const offer = (page: Page, name: string) => market(page).getByRole('article', { name });
const installed = (page: Page, id: string) => page.locator(`.mod-card[data-mod-id="${id}"]`);
const wishField = (page: Page) => page.getByLabel('许个愿');

const openPlugins = (page: Page) => openSettingsTab(page, 'tab-mods');

describe.skipIf(!CHROMIUM).each([
  ['wide', 1280],
  ['narrow', 390],
])('the market, %s', (_, width) => {
  // Without a network.
  const shared = stage(undefined, '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1');

  /** Plug-ins add to the side panel. A narrow page has that below its list of conversations. */
  const openList = async (page: Page) => void (width < 500 && (await page.click('[data-mobile-nav="chat"]')));

  test('a plug-in is found, installed with what it needs, used, updated and removed', async () => {
    const page = await shared.open({ viewport: { width, height: 800 }, reducedMotion: 'reduce' });
    await openPlugins(page);
    await page.getByRole('button', { name: '插件市场' }).click();
    await offer(page, '许愿瓶').getByText('依赖：stars').waitFor();
    const search = market(page).getByRole('textbox', { name: '搜索' });
    await search.fill('鲸鱼');
    await market(page).getByText('没有匹配「鲸鱼」的扩展包。').waitFor();
    await search.fill('许愿');
    await offer(page, '许愿瓶').getByRole('button', { name: '安装' }).click();
    await market(page).getByText('已安装 许愿瓶（含依赖 折星纸）').waitFor();

    // On a phone, the settings below have theirs at the same place.
    await market(page).getByRole('button', { name: '关闭' }).dblclick();
    await installed(page, 'wishes').getByRole('switch').click();
    await page.getByText('已启用 许愿瓶（立即生效），连同前置 折星纸 一起打开').waitFor();
    await page.keyboard.press('Escape');
    await openList(page);
    // The tags are part of the wish: the button further down is found by this literal text, which
    // fails if the page takes the wish for markup.
    await wishField(page).fill('去看<b>海</b>');
    await wishField(page).press('Enter');
    await page.getByRole('button', { name: '去看<b>海</b>' }).click();
    await page.getByText('：去看<b>海</b>').waitFor();
    await page.reload();
    await allStarted(page);

    await openPlugins(page);
    await page.getByRole('button', { name: '插件市场' }).click();
    await market(page)
      .getByLabel('商店源')
      .fill(await otherStore());
    await market(page).getByRole('button', { name: '保存' }).click();
    await offer(page, '许愿瓶').getByRole('button', { name: '更新' }).click();
    await market(page).getByText('已安装 许愿瓶，刷新页面后生效').waitFor();
    // Until then, the old one goes on.
    expect(await wishField(page).getAttribute('placeholder')).toBe('许个愿，按回车');
    await page.reload();
    await allStarted(page);
    await openList(page);
    expect(await wishField(page).getAttribute('placeholder')).toBe('再许一个愿');
    // The wish was made under the old version, so this shows that its data outlive the update as
    // well as a reload.
    await page.getByRole('button', { name: '去看<b>海</b>' }).waitFor();
    await page.keyboard.press('Escape');

    await openPlugins(page);
    await installed(page, 'wishes').locator('.mod-del-btn').click();
    await page.getByText('删除插件「许愿瓶」？').waitFor();
    await page.click('#customModalConfirmBtn');
    await installed(page, 'wishes').waitFor({ state: 'detached' });
    // Counted at once, with no waiting: the field has to be gone by the time the card is.
    expect(await wishField(page).count()).toBe(0);
    // Deleting a plug-in leaves its dependency installed.
    expect(await installed(page, 'stars').count()).toBe(1);
  });
});
