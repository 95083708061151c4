/*
 * Lets the app's server die, puts another HTTP server on its port and checks what the app tells it
 * and believes of it. Both tests first store `dark` through the real server, so that the later
 * change to `light` is the one at stake. The first impostor answers everything with success, the
 * second never answers; in both cases the change must reach the real server once that runs again.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { text } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM, crash, until } from './browser.ts';
import { phoneStage } from './phone-stage.ts';

const THEME = 'ostrel_theme';

const change = (page: Page, theme: string) =>
  page.evaluate(([key, value]) => window.Store.setItem(key!, value!), [THEME, theme]);

/** The theme that the server has, if it answers. */
const stored = (page: Page) =>
  page.evaluate(async (key) => {
    // On a busy machine, the page may come first.
    if (!globalThis.__nodeBase) return undefined;
    // A failed connection gives `undefined` instead of an error, so `until` can ask again.
    const reply = await fetch(`${globalThis.__nodeBase}/api/store?key=${key}`).catch(() => null);
    return (await reply?.json())?.data[key];
  }, THEME);

describe.skipIf(!CHROMIUM)('the phone app', () => {
  const stage = phoneStage();

  /** Opens the app, lets its server die, and has another program take the port. */
  async function openWithImpostor(answer: RequestListener) {
    const page = await stage.openApp();
    const { port } = await stage.phone.call('OstrelNode', 'status');
    await change(page, 'dark');
    await until(async () => (await stored(page)) === 'dark');
    await stage.phone.call('Simulation', 'killServer');
    const impostor = createServer(answer);
    // The server takes a moment to die.
    await until(() => once(impostor.listen(port, '127.0.0.1'), 'listening').then(Boolean, () => false));
    const end = () => {
      // Requests that were never answered keep their connections open, and `close` alone would not
      // end those.
      impostor.closeAllConnections();
      impostor.close();
    };
    return { page, end };
  }

  test('tells nothing to another app that takes the port of its dead server, and takes nothing from it', async () => {
    let heard = '';
    const { page, end } = await openWithImpostor(async (request, response) => {
      heard += JSON.stringify([request.method, request.url, request.headers, await text(request)]);
      response.writeHead(200, { 'access-control-allow-origin': '*', 'access-control-allow-headers': '*' });
      // Claims success and still names `dark`, so an app that believed it could take the change
      // for saved or undo it.
      response.end('{"ok":true,"rev":1000,"data":{"ostrel_theme":"dark"},"parts":{}}');
    });
    await change(page, 'light');
    await page.getByText('改动已暂存到本机').waitFor();
    expect(await stored(page)).toBeUndefined();
    // Something must have arrived, or the next check would pass without proving anything.
    expect(heard).not.toBe('');
    expect(heard).not.toMatch(/\/api\/|theme|light/);

    await stage.phone.call('OstrelNode', 'start');
    await until(async () => (await stored(page)) === 'light');
    end();
  });

  test('keeps a change that another app leaves unanswered, also when the user puts the app away and it is ended', async () => {
    // The request is taken but gets no reply, so the app can't learn whether its change has
    // arrived.
    const { page, end } = await openWithImpostor(() => {});
    await change(page, 'light');
    await page.evaluate(() => window.shell!.setVisible(false));
    await crash(page);
    await stage.endApp();
    end();
    const next = await stage.openApp();
    await until(async () => (await stored(next)) === 'light');
  });
});
