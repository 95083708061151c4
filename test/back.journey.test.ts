/*
 * Checks in each installed browser that going back closes one layer of the page at a time.
 * `screen` runs in the page and names the topmost layer with its index in the history, such as
 * "mine 2"; `shows` polls until that matches, and `goBack` combines a step back with such a check.
 * The tests of one browser share a server and a page, so their order matters: the first four each
 * begin at "home 0", where the one before has ended, and the last loads the page itself.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type AnyBrowser, type AnyPage, type BrowserName, BROWSERS, launch } from './any-browser.ts';
import { isWhole, until } from './browser.ts';
import { serverProcess, type ServerProcess } from './server-process.ts';

/** What lies on top, and how many steps the browser can go back in the page. */
function screen(): string {
  // Listed from the bottom to the top, because the last visible entry wins: with a dialog open
  // above a provider, the answer is "dialog". Layers that are still fading out are excluded, so
  // they count as closed.
  const places = {
    home: '#initialState',
    conversation: '#conversationHistory',
    memory: '#memoryPage',
    mine: '#mobileMine:not(.hidden)',
    settings: '#settingsOverlay:not(.animate-overlay-out)',
    provider: '#tab-model.is-detail',
    tools: '.composer-menu',
    dialog: '#customModal:not(.animate-overlay-out)',
  };
  const top = Object.entries(places).findLast(([, selector]) =>
    [...document.querySelectorAll(selector)].some((element) => element.checkVisibility()),
  );
  return `${top?.[0]} ${history.state?.ostrelIndex}`;
}

/** Asks the page; null while it is being left or loaded, since browsers then answer with an error. */
const ask = (page: AnyPage, question: () => string) => page.evaluate(question).catch(() => null);

async function shows(page: AnyPage, expected: string) {
  // Keeps the latest answer, so that after a timeout the comparison below fails with what was
  // shown instead of a bare "not true".
  let shown: string | null = null;
  const arrived = until(async () => (shown = await ask(page, screen)) === expected);
  await arrived.catch(() => expect(shown).toBe(expected));
}

async function goBack(page: AnyPage, expected: string) {
  await page.back();
  await shows(page, expected);
}

describe.concurrent.each(Object.keys(BROWSERS) as BrowserName[])('in %s', (name) => {
  // Browsers run side by side, but the tests within one must run in order because they use the
  // same page.
  describe.skipIf(!BROWSERS[name])('going back on a phone', { concurrent: false }, () => {
    let server: ServerProcess;
    let browser: AnyBrowser;
    let page: AnyPage;

    beforeAll(async () => {
      [server, browser] = await Promise.all([serverProcess(), launch(name)]);
      const records = {
        ostrel_open_conversations: [{ id: 'sea', title: 'sea', messages: [{ id: 'm', role: 'ai', text: '雾散了。' }] }],
        ostrel_open_settings: { announcementAgreed: true, chatProviders: [{ id: 'c', baseUrl: server.url }] },
      };
      await server.write(
        Object.fromEntries(Object.entries(records).map(([key, value]) => [key, JSON.stringify(value)])),
      );
      page = await browser.newPage();
      // Leaves an entry of the same server in the history before the page's own. The test of the
      // reload later goes back to it, to show that the page can be left.
      await page.goto(`${server.url}/icons/icon-192.png`);
      // Resized before the page loads, so that it starts with the narrow layout.
      await page.resize(480, 700);
      await page.goto(server.url);
      await shows(page, 'home 0');
    });
    afterAll(async () => {
      // If the setup fails halfway, some of these were never assigned, hence the question marks.
      await page?.close();
      await browser?.close();
      await server?.end();
    });

    test('closes one thing after the other', async () => {
      await page.click('.mm-conv-row[data-conv-id="sea"]');
      await page.click('#composerMoreBtn');
      await shows(page, 'tools 2');
      await goBack(page, 'conversation 1');
      await goBack(page, 'home 0');
      // Closing the conversation must also return the focus to the row that opened it.
      await page.until(() => document.activeElement!.matches('[data-conv-id="sea"]'));

      await page.click('[data-mobile-nav="memories"]');
      await page.click('[data-mobile-nav="mine"]');
      await shows(page, 'mine 2');
      await goBack(page, 'memory 1');
      await goBack(page, 'home 0');
    });

    test('leads from a provider back to "我的", and cancels a question', async () => {
      await page.click('[data-mobile-nav="mine"]');
      await page.click('.mm-group:nth-of-type(2) .mm-row');
      await page.click('#modelSectionTabs [data-model-view="providers"]');
      await page.click('[data-provider-id="c"]');
      await shows(page, 'provider 2');
      // `void` keeps `evaluate` from waiting for an answer that comes only after the step back.
      // The answer goes into the title, where the test can read it later.
      await page.evaluate(
        () => void window.showCustomConfirm('？').then((answer) => (document.title = String(answer))),
      );
      await shows(page, 'dialog 3');
      // Whoever goes back before they can have seen the question doesn't mean it.
      await page.until(() => !document.querySelector('.is-unseen'));
      await goBack(page, 'provider 2');
      await page.until(() => document.title === 'false');
      // A provider and the settings around it both have index 2, so here only the name tells that
      // the step has worked.
      await goBack(page, 'settings 2');
      await goBack(page, 'mine 1');
      await goBack(page, 'home 0');
    });

    test('finds the right entries after presses that follow each other at once', async () => {
      await page.click('[data-mobile-nav="mine"]');
      // Presses the tabs within a single script, leaving the browser no time to finish a step in
      // its history between two of them. The repeated "mine" must add no entries, so the outcome
      // equals that of "memories" and then "mine".
      await page.evaluate(() => {
        for (const tab of ['memories', 'chat', 'mine', 'memories', 'mine', 'mine', 'mine'])
          document.querySelector<HTMLElement>(`[data-mobile-nav="${tab}"]`)!.click();
      });
      await shows(page, 'mine 2');
      await goBack(page, 'memory 1');
      await goBack(page, 'home 0');
    });

    test('takes away what a reload has closed, and leaves the page only at home', async () => {
      await page.click('[data-mobile-nav="memories"]');
      await page.click('[data-mobile-nav="mine"]');
      await shows(page, 'mine 2');
      // The delay lets `evaluate` return before the reload destroys the context that it runs in.
      await page.evaluate(() => void setTimeout(() => location.reload()));
      // A computer's browser opens the last conversation again.
      await shows(page, 'conversation 1');
      await goBack(page, 'home 0');
      // Not `goBack`, since no screen of the page is expected after this. While the page is being
      // left, `ask` gives null, which the condition below counts as not yet there.
      await page.back();
      await until(async () => (await ask(page, () => location.pathname))?.endsWith('.png') === true);
    });

    // WebKit may tell too late that a script, such as a plug-in's, leaves the page.
    test.skipIf(name === 'WebKit')('doesn’t keep the user here whom a dialog leads to another address', async () => {
      await page.goto(server.url);
      // The calls below need the page's own functions, which exist only once its scripts have
      // started.
      await page.until(isWhole);
      await page.click('#composerMoreBtn');
      await page.evaluate(() => void window.showCustomAlert('？').then(() => location.assign('/icons/icon-192.png')));
      // An open dialog has a history entry of its own, as "dialog 3" shows above, and the address
      // changes as soon as this press answers it. The new address must win over any step back that
      // closing the dialog causes.
      await page.click('#customModalConfirmBtn');
      await until(async () => (await ask(page, () => location.pathname))?.endsWith('.png') === true);
    });
  });
});
