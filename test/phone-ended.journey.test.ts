import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM, crash, until, whenSaved } from './browser.ts';
import { silence } from './fake-provider.ts';
import { phoneStage } from './phone-stage.ts';
import { speaks } from './provider-dialects.ts';
import { randomFrom } from './random.ts';

/** How often the app is ended. A failure names the seed that repeats most of it. */
const TIMES = Number(process.env.OSTREL_ENDED_TIMES ?? 3);
const SEED = Number(process.env.OSTREL_ENDED_SEED ?? 1);

/** When the server comes, in ms: at once, while the user writes, or after the app has ended. */
const DELAYS = [0, 0, 1800, 60_000];
const LONGEST_LIFE_MS = 2500;

/** Nothing else that the page stores reads so. */
const WORD = /第\d+句/g;
const TALKS = 'ostrel_open_conversations';

describe.skipIf(!CHROMIUM)('the phone app, ended while it saves,', () => {
  const stage = phoneStage();
  const random = randomFrom(SEED);
  let written = 0;
  /** What the user has seen in the conversation, and what was kept by the server or the page's staging. */
  const shown = new Set<string>();
  const saved = new Set<string>();

  beforeEach(async () => {
    stage.provider.answer(speaks({ text: '好。' }));
    const page = await stage.openApp();
    const records = {
      [TALKS]: [{ id: 'sea', title: '去看海', messages: [{ id: 'm', role: 'user', text: '早' }] }],
      ostrel_open_settings: {
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: stage.provider.url, model: 'm' }],
      },
    };
    await page.evaluate((all) => {
      for (const [key, value] of Object.entries(all)) window.Store.setItem(key, JSON.stringify(value));
    }, records);
    await stage.phone.cached();
    await stage.endApp();
  });

  const note = (text: string) => text.match(WORD)?.forEach((word) => saved.add(word));

  /** Notes what the page keeps by itself. */
  async function watchStaging(page: Page) {
    await page.exposeFunction('noteStaged', note);
    await page.addInitScript(() => {
      const { setItem } = Storage.prototype;
      Storage.prototype.setItem = function (key, text) {
        setItem.call(this, key, text);
        // What isn't saved waits apart from that.
        if (!/unsent|sending/.test(key)) void (window as any).noteStaged(text);
      };
    });
  }

  async function write(page: Page) {
    // The page comes back to the conversation once it was open.
    await page.locator('.mm-conv-row, #textInput').locator('visible=true').first().click();
    for (;;) {
      const word = `第${(written += 1)}句`;
      await page.tap('#textInput');
      await page.keyboard.insertText(word);
      await page.keyboard.press('Enter');
      await page.locator('.message-item').getByText(word).waitFor();
      shown.add(word);
      await pause(random() * 500);
    }
  }

  test('tells that a task was cut off, and goes on with it', async () => {
    const toolCalls = [{ name: 'recall_search', arguments: '{"query":"海"}' }];
    stage.provider.answer(speaks({ text: '', toolCalls }), silence);
    const talk = (page: Page) => page.locator('.mm-conv-row, #textInput').locator('visible=true').first().click();
    let page = await stage.openApp();
    await talk(page);
    await page.tap('#textInput');
    await page.keyboard.insertText('是哪片海？');
    await page.keyboard.press('Enter');
    await page.getByText('第 2 步').waitFor();
    await stage.phone.cached('underWay');
    await Promise.all([crash(page), stage.phone.call('Simulation', 'killServer')]);
    await page.close();

    page = await stage.openApp();
    await talk(page);
    await page.getByText('还没有做完就中断了').waitFor();
    stage.provider.answer(speaks({ text: '是北戴河。' }));
    await page.getByRole('button', { name: '重新发送' }).click();
    await page.locator('.message-item').getByText('是北戴河。').waitFor();
    expect(await page.locator('.message-item').getByText('是哪片海？').count()).toBe(1);
    expect(await page.getByRole('button', { name: '重新发送' }).count()).toBe(0);
  });

  test('shows what was begun a moment before, also without its server', async () => {
    const page = await stage.openApp();
    const saves: string[] = [];
    await whenSaved(page, (save) => void saves.push(save));
    await page.evaluate((key) => {
      const begun = { id: 'hill', title: '去爬山', messages: [{ id: 'h', role: 'user', content: '几点？' }] };
      window.Store.setItem(key, JSON.stringify([...JSON.parse(window.Store.getItem(key)!), begun]));
    }, TALKS);
    await until(() => saves.some((save) => save.includes('去爬山')));
    await pause(300);
    await Promise.all([crash(page), stage.phone.call('Simulation', 'killServer')]);
    await page.close();
    await stage.phone.call('Simulation', 'setFaults', { serverDelay: 60_000 });
    const next = await stage.openApp();
    await next.getByText('去爬山').first().waitFor();
    await stage.phone.call('Simulation', 'setFaults', { serverDelay: 0 });
  });

  test('has each message once, saved or unsent', { timeout: 120_000 + TIMES * 10_000 }, async () => {
    for (let time = 0; time < TIMES; time += 1) {
      const serverDelay = DELAYS[Math.floor(random() * DELAYS.length)]!;
      await stage.phone.call('Simulation', 'setFaults', { serverDelay });
      const page = await stage.openApp(watchStaging);
      await whenSaved(page, note);
      // It goes on until the page is gone.
      const writing = write(page).catch(() => {});
      await pause(random() * LONGEST_LIFE_MS);
      // On a busy machine, the app may have ended too early each time.
      if (time === TIMES - 1) await until(() => saved.size > 0);
      await Promise.all([crash(page), stage.phone.call('Simulation', 'killServer')]);
      await page.close();
      await writing;
    }

    await stage.phone.call('Simulation', 'setFaults', { serverDelay: 0 });
    const page = await stage.openApp();
    let words: string[] = [];
    let unsent = '';
    const missing = () => [...shown].filter((word) => !words.includes(word) && !unsent.includes(word));
    // What the phone's cache lacks comes with the server, which may be slow. Only then the page knows what is unsent.
    await until(async () => {
      words = (await page.evaluate((key) => window.Store.getItem(key)!, TALKS)).match(WORD) ?? [];
      unsent = await page.evaluate(() => localStorage.getItem('ostrel_unsent_words') ?? '');
      return [...saved].every((word) => words.includes(word)) && missing().length === 0;
    }).catch(() => {});
    if (TIMES > 3) console.log(`${TIMES} times: ${shown.size} shown, ${saved.size} saved, ${words.length} found`);
    expect(words.toSorted(), `OSTREL_ENDED_SEED=${SEED}`).toEqual([...new Set(words)].toSorted());
    expect([...saved].filter((word) => !words.includes(word))).toEqual([]);
    expect(missing()).toEqual([]);
  });
});
