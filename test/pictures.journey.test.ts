import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { allStarted, CHROMIUM } from './browser.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

const TALKS = 'ostrel_open_conversations';

/** A picture that is as long as those of users. Runs in the page. */
function paintNoise(): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: 180, height: 360 });
  const context = canvas.getContext('2d')!;
  for (let y = 0; y < 360; y++) {
    context.fillStyle = `hsl(${(y * 97) % 360} 80% 50%)`;
    context.fillRect((y * 31) % 90, y, 90, 1);
  }
  return canvas.toDataURL('image/jpeg');
}

describe.skipIf(!CHROMIUM)('the pictures in messages', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage(() => ({ OSTREL_ADDRESSES: JSON.stringify({ deepseek: provider.url }) }));

  const image = (page: Page) => page.locator('.message-image');
  const box = async (page: Page) => {
    const { width, height } = (await image(page).boundingBox())!;
    return [Math.round(width), Math.round(height)];
  };

  test('stay on the server until somebody looks at them, and survive whatever is saved without them', async () => {
    const { server } = shared;
    const page = await shared.open();
    const picture = await page.evaluate(paintNoise);
    const message = {
      id: 'u',
      role: 'user',
      text: '看',
      timestamp: '20:15:00',
      imageDataUrl: picture,
      imageName: '海',
    };
    const records = {
      [TALKS]: [{ id: 'sea', title: '海边', messages: [message] }],
      ostrel_open_settings: {
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      },
    };
    await server.write(Object.fromEntries(Object.entries(records).map(([key, value]) => [key, JSON.stringify(value)])));

    // Nothing moves when the picture arrives.
    const arrival = Promise.withResolvers<void>();
    await page.route('**/api/store/picture?*', async (route) => {
      await arrival.promise;
      await route.abort();
    });
    await page.reload();
    await page.click('[data-conv-id="sea"]');
    await expect.poll(() => box(page)).toEqual([140, 280]);
    arrival.resolve();
    await page.locator('.message-image.is-missing').waitFor();
    await page.unrouteAll();
    await server.kill();
    await server.start();
    await expect.poll(() => image(page).evaluate((shown: HTMLImageElement) => shown.naturalHeight)).toBe(360);
    expect([await box(page), await page.locator('.is-missing').count()]).toEqual([[140, 280], 0]);

    // Whoever copies it gets the picture, not an address that leads nowhere from elsewhere.
    const copied = await page.evaluate(() => {
      getSelection()!.selectAllChildren(document.getElementById('conversationHistory')!);
      const clipboardData = new DataTransfer();
      document.body.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }));
      getSelection()!.removeAllRanges();
      return [clipboardData.getData('text/html'), clipboardData.getData('text/plain')];
    });
    expect(copied).toEqual([expect.stringContaining('src="data:image/jpeg;base64,'), expect.stringContaining('看')]);

    // The model sees it, and the message is saved with what has led to the reply.
    await allStarted(page);
    provider.answer(speaks({ text: '真好看。' }));
    await page.getByText('重新发送').click();
    await expect.poll(() => page.locator('.message-item').count()).toBe(2);
    expect(JSON.stringify(provider.requests.at(-1)!.json)).toContain(picture);
    const stored = async () => JSON.parse((await server.stored())[TALKS]!)[0].messages;
    await expect.poll(stored).toMatchObject([message, { text: '真好看。' }]);
    expect(await page.evaluate(() => window.OstrelHost.state.conversations[0]!.messages[0]!.imageDataUrl)).toBe(
      picture,
    );
  });
});
