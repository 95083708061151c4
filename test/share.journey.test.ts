/*
 * Moves the data of one running server to another over the local network, through the dialogs that
 * a user would see. The source page sets a password and opens sharing, which shows the IP and port
 * that the target page then types in. The target first leaves its dialog twice without sending
 * anything, and then pulls the data for real.
 */
import { networkInterfaces } from 'node:os';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM, until } from './browser.ts';
import { serverProcess, type ServerProcess } from './server-process.ts';
import { stage } from './stage.ts';

/**
 * Sharing needs an address that another device could reach. A machine with nothing but its
 * loopback address skips the suite.
 */
const hasNetwork = Object.values(networkInterfaces())
  .flat()
  .some((own) => own?.family === 'IPv4' && !own.internal);

async function openDataSection(page: Page) {
  await page.click('#headerSettingsBtn');
  await page.click('[data-settings-tab="tab-advanced"]');
}

describe.skipIf(!CHROMIUM || !hasNetwork)('two devices in one network', () => {
  const shared = stage();
  let other: ServerProcess;
  beforeAll(async () => void (other = await serverProcess()));
  afterAll(() => other?.end());

  test('everything moves from one to the other, unless the user leaves the dialog, also with Enter', async () => {
    const source = await shared.open();
    await source.evaluate(() => window.Store.setItem('ostrel_plugin_news', 'moved'));
    await openDataSection(source);
    await source.fill('#authNewPwd', 'moonlight 7');
    await source.fill('#authNewPwd2', 'moonlight 7');
    await source.press('#authNewPwd2', 'Enter');
    await source.getByText('访问密码已更新').waitFor();
    // The wait for the reload starts before the click; started afterwards, it could miss a quick
    // one.
    await Promise.all([source.waitForEvent('load'), source.click('#customModalConfirmBtn')]);
    await openDataSection(source);
    await source.click('#lanShareOpenBtn');
    const [, ip, port] = /IP ([\d.]+)\s端口 (\d+)/.exec(
      (await source.getByText('把这台设备的 IP、端口告诉对方').textContent())!,
    )!;

    const target = await shared.open({ baseURL: other.url });
    await openDataSection(target);
    const requests: string[] = [];
    target.on('request', (request) => requests.push(request.url()));
    const dialog = target.locator('#lanReceiveOverlay');
    const fill = async () => {
      await target.press('#lanShareReceiveBtn', 'Enter');
      await target.fill('#lanReceiveIp', ip!);
      await target.fill('#lanReceivePort', port!);
      await target.fill('#lanReceivePwd', 'moonlight 7');
    };
    // Enter on either button has to leave the dialog and must not also submit the filled form.
    for (const way of ['#lanReceiveCancel', '#lanReceiveClose']) {
      await fill();
      await target.press(way, 'Enter');
      await dialog.waitFor({ state: 'hidden' });
    }
    expect(requests.filter((url) => url.includes('/lan/'))).toEqual([]);

    await fill();
    await target.press('#lanReceivePwd', 'Enter');
    await target.getByText('已从对方拉取').waitFor();
    await Promise.all([target.waitForEvent('load'), target.click('#customModalConfirmBtn')]);
    // Asks the other server's store, since the page could show a value that was never saved there.
    await until(async () => (await other.stored()).ostrel_plugin_news === 'moved');
  });
});
