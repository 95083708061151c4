/*
 * Carries a conversation, a plug-in and a provider key between the simulated phone and a page on a
 * computer, by a backup file and over the network, in both directions. One side adds all three
 * under the same id, the other imports them and is then checked for that id. The way back starts
 * from what the first import left, so it merges into data that is already there. The keys lie in
 * different places: in the phone's key store, and in an entry of the computer's Store.
 */
import { readdir, readFile } from 'node:fs/promises';
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { SECRETS_KEY } from '../common/protocol/store-keys.ts';
import { zip } from '../store/zip.ts';
import { allStarted, CHROMIUM, welcomed } from './browser.ts';
import { phoneStage } from './phone-stage.ts';
import { isNarrow, openSettingsTab } from './settings-panel.ts';
import { stage } from './stage.ts';

/**
 * A computer with nothing but its loopback address can't be reached by another device, so the test
 * that shares is skipped there.
 */
const hasNetwork = Object.values(networkInterfaces())
  .flat()
  .some((own) => own?.family === 'IPv4' && !own.internal);

/**
 * Both sides get the same one, so it fits whichever of them shares.
 */
const PASSWORD = 'moonlight 7';

/** Opens the user's data in the settings, or another section beside them. */
async function openData(page: Page, section = '我的数据') {
  await page.goto('/');
  await welcomed(page);
  if (isNarrow(page)) {
    await page.click('[data-mobile-nav="mine"]');
    await page.getByRole('button', { name: section }).click();
  } else {
    // The section matters only on a narrow page. Here, one tab is opened for any of them.
    await page.click('#headerSettingsBtn');
    await page.click('[data-settings-tab="tab-advanced"]');
  }
}

/** Adds a conversation and a plug-in of this name. */
async function add(page: Page, id: string) {
  await allStarted(page);
  await page.evaluate((title) => {
    // Appends to the stored list, so conversations from an earlier import stay.
    const key = 'ostrel_open_conversations';
    const talks = JSON.parse(window.Store.getItem(key) ?? '[]');
    const messages = [{ id: `${title}1`, role: 'user', text: `${title}的第一句` }];
    window.Store.setItem(key, JSON.stringify([...talks, { id: title, title, messages }]));
  }, id);
  // The id is put into program text as it stands, here and when the plug-in is switched on, so it
  // must not contain a quote.
  const files = {
    'manifest.json': JSON.stringify({ id, name: id, version: '1.0.0' }),
    'index.js': `OstrelMods.register('${id}', () => ({}))`,
  };
  await openSettingsTab(page, 'tab-mods');
  const buffer = Buffer.from(zip(files));
  await page.setInputFiles('#modsFileInput', { name: `${id}.zip`, mimeType: 'application/zip', buffer });
  await page.getByText('✅ 已安装').waitFor();
  await page.evaluate(`OstrelMods.setEnabled('${id}', true)`);
}

/** Waits until the conversation shows and the plug-in runs. */
async function has(page: Page, id: string) {
  // The id names both a conversation and a plug-in and may also stand in hidden elements. Waiting
  // for several matches at once would throw.
  await page.getByText(id).locator('visible=true').first().waitFor();
  await page.waitForFunction(`OstrelMods.list().some((mod) => mod.id === '${id}' && mod.state === 'ready')`);
}

/** Agrees to all that an import brings, and waits for the page that follows. */
async function takeAll(page: Page) {
  // Listens before the clicks, as the page may load again before the last of them returns.
  const reloaded = page.waitForEvent('load');
  await page.getByRole('button', { name: '合并导入' }).click();
  await page.getByRole('button', { name: '一起导入', exact: true }).click();
  await reloaded;
  await welcomed(page);
}

async function setPassword(page: Page) {
  await openData(page, '访问密码');
  await page.fill('#authNewPwd', PASSWORD);
  await page.fill('#authNewPwd2', PASSWORD);
  await page.press('#authNewPwd2', 'Enter');
  await page.getByText('访问密码已更新').waitFor();
  // The page loads again after the confirmation. Going on sooner would act on a page that is about
  // to vanish.
  await Promise.all([page.waitForEvent('load'), page.click('#customModalConfirmBtn')]);
}

/** One page opens a share, from which the other takes everything. */
async function share(from: Page, to: Page) {
  await openData(from);
  await from.click('#lanShareOpenBtn');
  const told = await from.getByText('把这台设备的 IP、端口告诉对方').textContent();
  const [, ip, port] = /IP ([\d.]+)\s端口 (\d+)/.exec(told!)!;
  // The sharing page is left as it is from here on, until the other has taken everything.
  await openData(to);
  await to.click('#lanShareReceiveBtn');
  await to.fill('#lanReceiveIp', ip!);
  await to.fill('#lanReceivePort', port!);
  await to.fill('#lanReceivePwd', PASSWORD);
  await to.press('#lanReceivePwd', 'Enter');
  await takeAll(to);
}

describe.skipIf(!CHROMIUM)('a phone and a computer', () => {
  const pocket = phoneStage();
  const desk = stage();
  let app: Page;
  let web: Page;
  beforeEach(async () => void ([app, web] = await Promise.all([pocket.openApp(), desk.open()])));

  const KEYS = { name: 'chatProviderKeys' };
  async function keysOnPhone(): Promise<Record<string, string>> {
    return JSON.parse((await pocket.phone.call('ByokSecrets', 'getSecret', KEYS)).value || '{}');
  }
  async function keysOnComputer(): Promise<Record<string, string>> {
    // The table is JSON whose values are JSON texts themselves, hence the two parses. A missing
    // table or entry counts as no keys.
    const table = JSON.parse((await web.evaluate((key) => window.Store.getItem(key), SECRETS_KEY)) ?? '{}');
    return JSON.parse(table[KEYS.name] ?? '{}');
  }

  /** Adds something on the phone, and a key in its key store. */
  async function addOnPhone(id: string) {
    // All keys share one value, so the earlier ones are written back together with the new one.
    const value = JSON.stringify({ ...(await keysOnPhone()), [id]: `sk-${id}` });
    await pocket.phone.call('ByokSecrets', 'setSecret', { ...KEYS, value });
    await add(app, id);
  }
  async function addOnComputer(id: string) {
    await add(web, id);
    const table = { [KEYS.name]: JSON.stringify({ ...(await keysOnComputer()), [id]: `sk-${id}` }) };
    await web.evaluate(([key, text]) => window.Store.setItem(key, text), [SECRETS_KEY, JSON.stringify(table)] as const);
  }

  async function expectOnComputer(id: string) {
    await has(web, id);
    expect(await keysOnComputer()).toMatchObject({ [id]: `sk-${id}` });
  }
  async function expectOnPhone(id: string) {
    await has(app, id);
    expect(await keysOnPhone()).toMatchObject({ [id]: `sk-${id}` });
    // They lie in the key store alone.
    const folder = join(pocket.phone.dataDir, 'DATA');
    const files = (await readdir(folder, { recursive: true, withFileTypes: true })).filter((file) => file.isFile());
    // Latin-1 gives every byte a character, so files that aren't text can be searched too. All
    // keys here begin with "sk-", and a failure lists the files that hold one.
    const texts = await Promise.all(files.map(({ parentPath, name }) => readFile(join(parentPath, name), 'latin1')));
    expect(files.filter((_, at) => texts[at]!.includes('sk-'))).toEqual([]);
  }

  test('move everything to each other by a backup', async () => {
    const documents = join(pocket.phone.dataDir, 'DOCUMENTS');
    await addOnPhone('harbour');
    await openData(app);
    // Has to be set before the click: Playwright dismisses a dialog that nobody listens for, and
    // nothing would be saved.
    app.once('dialog', (dialog) => dialog.accept('文档'));
    await app.click('#dataExportBtn');
    await app.getByText('备份已保存到你选择的位置').waitFor();
    await app.click('#customModalConfirmBtn');
    // Only the phone's backup is here so far, so the first name is the right one.
    const [name] = await readdir(documents);
    await openData(web);
    await web.setInputFiles('#dataImportFile', join(documents, name!));
    await takeAll(web);
    await expectOnComputer('harbour');

    await addOnComputer('lighthouse');
    await openData(web);
    const [download] = await Promise.all([web.waitForEvent('download'), web.click('#dataExportBtn')]);
    // Lies beside the phone's own backup, which makes the two that the app finds. Only this one
    // holds "lighthouse", so the check at the end fails if the app imports the other.
    await download.saveAs(join(documents, 'didevurude-backup-9.zip'));
    await app.click('#dataImportBtn');
    await app.getByText('找到 2 个备份').waitFor();
    await app.click('#customModalConfirmBtn');
    await takeAll(app);
    await expectOnPhone('lighthouse');
  });

  test.skipIf(!hasNetwork)('share everything in their network, both with an access password', async () => {
    // Comes before anything is added, since it loads both pages again.
    await Promise.all([app, web].map(setPassword));
    await addOnPhone('path');
    await share(app, web);
    await expectOnComputer('path');
    await addOnComputer('snow');
    await share(web, app);
    await expectOnPhone('snow');
  });
});
