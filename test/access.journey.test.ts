/*
 * Journeys through the access password: what another device may do before and after it is set,
 * over plain HTTP and HTTPS, and what happens to work that is under way. Each group has a stage of
 * its own with a server and a browser. The computer's page sets the password in the settings,
 * while tablets log in from the network address, directly or through a small proxy. Except for the
 * last group, they are skipped where the computer has no network address.
 */
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { connect, createServer, type AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { CHROMIUM, allStarted, until } from './browser.ts';
import { type FakeProvider, startFakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

/** This computer's address in the network. A connection from there to a local one counts as another device's. */
const ADDRESS = Object.values(networkInterfaces())
  .flat()
  .find((own) => own?.family === 'IPv4' && !own.internal)?.address;

/** A proxy through which requests seem to come from another device. Returns its URL. */
async function fromElsewhere(server: string): Promise<string> {
  const way = createServer((device) => {
    const there = connect({ host: '127.0.0.1', port: Number(new URL(server).port), localAddress: ADDRESS });
    for (const [end, other] of [
      [device, there],
      [there, device],
    ] as const) {
      // `pipe` passes on data and a regular end, but no error or abrupt close, so each end takes
      // the other down with it. Without the error listener, a reset connection would throw in the
      // test process.
      end.pipe(other);
      end.on('error', () => other.destroy());
      end.on('close', () => other.destroy());
    }
  });
  // Port 0 lets the system choose a free one, which `address()` can tell only after the server
  // listens.
  await once(way.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void way.close());
  return `http://127.0.0.1:${(way.address() as AddressInfo).port}`;
}

/**
 * Ends with the confirmation still open, so that the caller decides when to press it and what to
 * wait for.
 */
async function changePassword(page: Page, password: string) {
  await page.click('#headerSettingsBtn');
  await page.click('[data-settings-tab="tab-advanced"]');
  await page.fill('#authNewPwd', password);
  await page.fill('#authNewPwd2', password);
  await page.click('#authChangeBtn');
  await page.getByText('访问密码已更新').waitFor();
}

/**
 * Confirming loads the page again. The wait for that load begins along with the click, as a quick
 * one could otherwise be over before anybody listens.
 */
async function setPassword(page: Page, password: string) {
  await changePassword(page, password);
  await Promise.all([page.waitForEvent('load'), page.click('#customModalConfirmBtn')]);
  await allStarted(page);
}

/**
 * Doesn't wait for an outcome, since a wrong password ends in an alert and a right one on another
 * page.
 */
async function logIn(page: Page, password: string) {
  await page.fill('#password', password);
  await page.click('button');
}

describe.skipIf(!CHROMIUM || !ADDRESS)('the tablet beside the computer', () => {
  const shared = stage();

  test('logs in with the password that was set on the computer, and again once that changes', async () => {
    const { server, browser } = shared;
    // The status of the login page at the network address, or 'closed' if no connection comes
    // about. Going from 'closed' to 200 shows that the server opens to the network only with the
    // password.
    const throughNetwork = () =>
      fetch(`http://${ADDRESS}:${new URL(server.url).port}/login`).then(
        ({ status }) => status,
        () => 'closed',
      );
    const computer = await shared.open();
    expect(await throughNetwork()).toBe('closed');
    await setPassword(computer, 'moonlight 7');
    expect(await throughNetwork()).toBe(200);

    // The proxy keeps the port it was given here, so the server has to come back on the same one
    // after the restart below.
    const tablet = await browser.newPage({ baseURL: await fromElsewhere(server.url) });
    await tablet.goto('/');
    await tablet.waitForURL('/login');
    await logIn(tablet, 'moonlight 8');
    await tablet.getByRole('alert').waitFor();
    await logIn(tablet, 'moonlight 7');
    await tablet.waitForURL('/');
    await allStarted(tablet);

    // A login outlives the server's process: after the restart, the same tablet still gets 200
    // from the store without a password.
    await server.kill();
    await server.start();
    await tablet.reload();
    expect(await tablet.evaluate(async () => (await fetch('/api/store')).status)).toBe(200);

    // The new password ends the tablet's login while its page stays open. What is typed and stored
    // from here on must survive the way through the login page.
    await setPassword(computer, 'sunlight 8');
    await tablet.click('#initialTextInput');
    await tablet.fill('#initialTextInput', 'half a sentence');
    await tablet.evaluate(() => window.Store.setItem('ostrel_plugin_news', 'written meanwhile'));
    await tablet.getByRole('status').getByRole('button', { name: '去登录' }).click();
    await tablet.waitForURL('/login');
    await logIn(tablet, 'sunlight 8');
    await tablet.waitForURL('/');
    await allStarted(tablet);
    expect(await tablet.inputValue('#initialTextInput')).toBe('half a sentence');
    // The entry written without a valid login reaches the computer after the new one, so it was
    // kept and sent later.
    await until(() => computer.evaluate(() => window.Store.getItem('ostrel_plugin_news') === 'written meanwhile'));
  });
});

describe.skipIf(!CHROMIUM || !ADDRESS)('over HTTPS', () => {
  const shared = stage();

  test('the page of another device may use the microphone, and works like the plain one', async () => {
    const { server, browser } = shared;
    const computer = await shared.open();
    await setPassword(computer, 'moonlight 7');
    const addresses = [`https://${ADDRESS}:${server.httpsPort}`, `http://${ADDRESS}:${new URL(server.url).port}`];
    const tablets = await Promise.all(
      addresses.map(async (baseURL) => {
        // `newPage` of the browser makes a context for each tablet, so neither has the other's
        // cookies. The certificate isn't one the browser knows, hence `ignoreHTTPSErrors`.
        const tablet = await browser.newPage({ baseURL, ignoreHTTPSErrors: true });
        await tablet.goto('/');
        await tablet.waitForURL('/login');
        await logIn(tablet, 'moonlight 7');
        await tablet.waitForURL('/');
        await allStarted(tablet);
        return tablet;
      }),
    );
    // Browsers give the microphone to secure contexts only, and a plain HTTP page at a network
    // address is none.
    expect(await Promise.all(tablets.map((tablet) => tablet.evaluate(() => isSecureContext)))).toEqual([true, false]);

    // A login over HTTPS isn't sent in the clear, where anybody on the way could take it.
    const statuses = await Promise.all(
      tablets.flatMap(({ request }) => addresses.map(async (url) => (await request.get(url)).status())),
    );
    // In order: the HTTPS tablet asks over HTTPS and gets 200, then over HTTP and gets 401; the
    // HTTP tablet gets 200 from both.
    expect(statuses).toEqual([200, 401, 200, 200]);

    // Each writes something, and all pages show it.
    const pages = [computer, ...tablets];
    // The text has the writer's index, 'news 0' to 'news 2', so no page can pass with what it
    // still holds from the round before.
    for (const [index, writer] of pages.entries()) {
      await writer.evaluate((text) => window.Store.setItem('ostrel_plugin_news', text), `news ${index}`);
      for (const page of pages)
        await until(() =>
          page.evaluate((text) => window.Store.getItem('ostrel_plugin_news') === text, `news ${index}`),
        );
    }
  });
});

describe.skipIf(!CHROMIUM)('on the computer itself', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  test('her command goes on while the user sets a password, and then she tells of it', async () => {
    const chatProviders = [{ id: 'p', baseUrl: provider.url, model: 'm' }];
    const settings = { announcementAgreed: true, agentAccess: 'full', chatProviders };
    // Written before the page opens, so that it starts with these settings.
    await shared.server.write({ ostrel_open_settings: JSON.stringify(settings) });
    const page = await shared.open();
    // Runs until the test creates the file `set`. The product, 7006652, isn't in the command
    // itself, so finding it in a request proves that the output came back.
    const command = {
      name: 'run_command',
      arguments: JSON.stringify({ command: 'until [ -e set ]; do sleep 0.1; done; echo $((1234 * 5678))' }),
    };
    provider.answer(speaks({ text: '', toolCalls: [command] }), speaks({ text: '算好了。' }));
    await page.click('#initialTextInput');
    await page.keyboard.insertText('算一下');
    await page.keyboard.press('Enter');
    // The provider has been asked once and its answer is the command, which can't end yet. So the
    // password changes in the middle of the task.
    await until(() => provider.requests.length === 1);

    await changePassword(page, 'moonlight 7');
    await page.click('#customModalConfirmBtn');
    // Lets the command end, now that the new password is confirmed.
    await writeFile(join(shared.server.workspace, 'set'), '');
    await page.getByText('算好了。').first().waitFor({ state: 'attached' });
    // The second request is the one that carries the result of the command.
    expect(provider.requests[1]!.body).toContain('7006652');
  });
});
