/*
 * Acts on the page while only its first frame has code, and checks that presses and text from that
 * time are neither lost nor applied to the wrong place. Many tests hold back the script
 * `rest-*.js` with a route, press and type, call the release function, wait for `allStarted` and
 * then look at the result. One server, one browser and one provider serve the whole block, so
 * tests write the settings and conversations they rely on before they open a page. The last tests
 * leave this pattern: they cover browsers that lack a feature, and the page opened from a file.
 */
import { pathToFileURL } from 'node:url';
import type { BrowserContext, BrowserContextOptions } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ROOT } from '../scripts/project.mjs';
import { CHROMIUM, revealed, allStarted } from './browser.ts';
import { type FakeProvider, startFakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

/** A phone starts with the list of conversations. */
const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, userAgent: 'Mobile' };

/** Keeps back the code that follows the first frame until the returned function is called. */
async function holdRest(context: BrowserContext) {
  // Each request for the script waits on this one promise. Once it is resolved, later requests
  // pass without delay, so a page loaded after the release is not held.
  const held = Promise.withResolvers<void>();
  await context.route('**/assets/rest-*.js', async (route) => {
    await held.promise;
    await route.continue();
  });
  return held.resolve;
}

/**
 * Answers for the server under `/mods/`: a URL that ends in `.json` gets a list with the one
 * plug-in `early`, any other gets `code` as a script. The code that the tests pass registers under
 * the same id.
 */
function addPlugin(context: BrowserContext, code: string) {
  const manifest = { id: 'early', dir: 'early', name: 'early', entry: 'index.js', defaultEnabled: true };
  const plugins = [{ ...manifest, styles: [], scripts: [], after: [], capabilities: [] }];
  return context.route('**/mods/**', (route) =>
    route.request().url().endsWith('.json')
      ? route.fulfill({ json: { plugins } })
      : route.fulfill({ contentType: 'text/javascript', body: code }),
  );
}

/** Marks the buttons that hear presses, and has the page start at a place, as it does after a login. */
function prepareButtons(place: object) {
  // Playwright sends this function to the page as text and runs it before the page's own scripts.
  // It can therefore use its argument and the browser's globals, but nothing from this module, and
  // it sees the listeners that the page adds from the start.
  const { addEventListener } = EventTarget.prototype;
  EventTarget.prototype.addEventListener = function (...listener: Parameters<typeof addEventListener>) {
    // Marks just the button that a listener is added to. A button whose clicks are handled by an
    // ancestor stays unmarked, and `pressAll` accepts it only if its press is kept.
    if (listener[0] === 'click' && this instanceof HTMLButtonElement) this.dataset.heard = '';
    addEventListener.apply(this, listener);
  };
  // An own property on `document` hides the getter of its prototype, which can't be assigned to.
  Object.defineProperty(document, 'referrer', { value: '/login' });
  sessionStorage.setItem('ostrel_left_off', JSON.stringify(place));
}

/**
 * Presses all buttons in sight and in the composers' menus. Returns those to which nothing happens, or which call their
 * screen not installed.
 */
function pressAll(): string[] {
  // What stands in a message or a note leaves its presses to the list or the note.
  const buttons = [...document.querySelectorAll<HTMLElement>('button:not(.msg-head > *, .note-card > *)')];
  // Visibility is judged for all buttons before the first press, because the first filter ends
  // before the second begins. The array is fixed too: a button that a press adds is not pressed,
  // and one that a press removes or hides still is.
  return buttons
    .filter((button) => button.checkVisibility() || button.closest('.composer-menu'))
    .filter((button) => {
      // `dispatchEvent` returns false if a listener called `preventDefault`, which is how a press
      // shows that it is kept for later. Without `cancelable` that call would have no effect, and
      // no press would count as kept.
      const isKept = !button.dispatchEvent(new MouseEvent('click', { cancelable: true }));
      // A kept press is fine in any case. Otherwise an unmarked button is reported, and so is a
      // marked one if the page now says that something is not installed. The whole body is
      // searched, so while that sentence stays, later presses are reported with it.
      return !isKept && (!('heard' in button.dataset) || document.body.textContent!.includes('还没有装上'));
    })
    .map((button) => button.outerHTML);
}

describe.skipIf(!CHROMIUM)('right after the first frame', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  // `stage` registers its hooks in this block, and the browser and server are set only when those
  // have run. `open` below therefore reads them from `shared` at each call.
  const shared = stage();

  // Unlike `shared.open`, this gives `prepare` the context before it has a page, so routes and
  // scripts are in place for the first request. It returns at `revealed`, so that a test can act
  // before `allStarted`. The `afterEach` of `stage` closes the context.
  const open = async (prepare: (context: BrowserContext) => Promise<unknown>, options: BrowserContextOptions = {}) => {
    const context = await shared.browser.newContext({ baseURL: shared.server.url, ...options });
    await prepare(context);
    const page = await context.newPage();
    await page.goto('/');
    await revealed(page);
    return page;
  };

  test('what the user writes after a press on a conversation, or on the button for a new one, stays there', async () => {
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
      ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: '海边', messages: [] }]),
    });
    // Assigned inside the callback, which TypeScript can't follow, hence the empty function to
    // begin with. `open` awaits the callback, so the real one is there before `page` is.
    let release = () => {};
    const page = await open(async (context) => (release = await holdRest(context)));
    await page.click('#newConversationBtn');
    await page.keyboard.insertText('去山里');
    // It doesn't open yet, and they go elsewhere.
    await page.click('#railMemoryBtn');
    await page.locator('.conversation-item', { hasText: '海边' }).click();
    await page.click('#textInput');
    await page.keyboard.insertText('带上帐篷');

    release();
    await allStarted(page);
    // The last conversation pressed is open with its own text. `inputValue` also reads a hidden
    // field, so the next line checks separately that the memory page, pressed in between, doesn't
    // cover it.
    expect(await page.inputValue('#textInput')).toBe('带上帐篷');
    expect(await page.isVisible('#textInput')).toBe(true);
    await page.click('#showSidebar');
    await page.locator('.conversation-item', { hasText: '新对话' }).click();
    expect(await page.inputValue('#textInput')).toBe('去山里');
  });

  test('who waits long for the rest of the page reads what they can do, for as long as that is true', async () => {
    let release = () => {};
    const page = await open(async (context) => (release = await holdRest(context)));
    const notice = page.locator('.store-save-alert.is-visible', { hasText: '刷新页面' });
    await notice.waitFor();
    release();
    // The locator includes `.is-visible`, so this is also fulfilled when the element stays in the
    // document and only loses that class.
    await notice.waitFor({ state: 'detached' });
    await allStarted(page);
  });

  test('a message has all that she knows and can do, and a press on the settings opens them', async () => {
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      }),
    });
    const core = { preference: ['用户养了一只叫年糕的布偶猫'] };
    // Sent from the test's process, so the routes of the browser context below don't touch it. The
    // memory is stored before the page loads.
    await fetch(`${shared.server.url}/api/memory/core`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ core, dropIds: [], client: '' }),
    });
    provider.answer(speaks({ text: '当然记得。' }));

    let release = () => {};
    const page = await open(async (context) => {
      release = await holdRest(context);
      // It is a large memory.
      await context.route('**/api/memory/core?*', async (route) => {
        // Makes the memory arrive well after the page has begun. The request to the provider must
        // contain it all the same, so sending has to wait for it.
        await new Promise((wait) => setTimeout(wait, 1000));
        await route.continue();
      });
    });
    await page.click('#initialTextInput');
    await page.keyboard.insertText('年糕你还记得吧？');
    await page.click('#initialSendBtn');
    await page.locator('.message-item').getByText('年糕你还记得吧？').waitFor();
    await page.click('#headerSettingsBtn');
    // The message is on the screen, but nothing has gone out yet. The provider belongs to the
    // whole block, so an earlier test that sends to it could disturb this check.
    expect(provider.requests).toEqual([]);

    release();
    await page.locator('#settingsPanel').waitFor();
    await page.locator('.message-item').getByText('当然记得。').waitFor({ state: 'attached' });
    const [request] = provider.requests;
    expect(request!.body).toContain(core.preference[0]);
    expect(request!.json.tools).not.toEqual([]);
  });

  test('who presses a button twice, on its icon and beside it, has pressed it once', async () => {
    let release = () => {};
    const page = await open(async (context) => (release = await holdRest(context)));
    // The two presses have different targets, the `svg` and the button itself, 3 pixels from its
    // left edge. Comparing targets alone would take them for presses on two buttons.
    await page.click('#headerAnnounceBtn svg');
    await page.click('#headerAnnounceBtn', { position: { x: 3, y: 15 } });

    release();
    await allStarted(page);
    await page.getByRole('dialog', { name: '公告' }).waitFor();
  });

  test('a plug-in finds every global', async () => {
    // The right side is evaluated before `found` exists, so the list holds the names present when
    // the plug-in began. Being a list of strings, it doesn't grow with later globals.
    const code = `window.found = Object.keys(window); window.hosts = [OstrelHost.theme, OstrelHost.achievements];
      OstrelMods.register('early', () => {})`;
    const page = await open((context) => addPlugin(context, code));
    await page.waitForFunction(() => 'found' in window);
    await allStarted(page);
    // Lists the globals that came after the plug-in had looked. Its own `found` and `hosts` don't
    // match the pattern; a name that starts with `Chat` and was added later would be reported.
    const [missing, hosts] = await page.evaluate(() => {
      const { found, hosts } = window as any;
      const isOurs = (name: string) => /^(Ostrel|Store$|Chat|LogViewer$|show|decorate)/.test(name);
      return [Object.keys(window).filter((name) => isOurs(name) && !found.includes(name)), hosts.map(Boolean)];
    });
    expect([missing, hosts]).toEqual([[], [true, true]]);
  });

  test('the user can load the page anew if the rest of it is missing, and reads so when they write instead', async () => {
    // The route reads this at each request, so one handler first fails the script and later lets
    // it through.
    let isMissing = true;
    const page = await open((context) =>
      context.route('**/assets/rest-*.js', (route) => (isMissing ? route.abort() : route.continue())),
    );
    const dialog = page.getByRole('dialog', { name: '页面没有加载完整' });
    await dialog.getByText('取消').click();
    await page.click('#headerSettingsBtn');
    await dialog.getByText('取消').click();
    await page.click('#textInput');
    await page.keyboard.insertText('在吗');
    await page.keyboard.press('Enter');
    await page.getByRole('dialog', { name: '请求失败' }).getByText('页面没有加载完整').waitFor();
    // The script is still missing, so the dialog comes again. The flag has to change before the
    // press on its button, since that press loads the script anew.
    await page.reload();
    await dialog.waitFor();
    isMissing = false;
    await dialog.getByText('重新加载').click();
    await allStarted(page);
  });

  test('what the user presses happens to what they had before them, and leads away from nothing that they open later', async () => {
    const messages = [{ id: 'shell', role: 'assistant', text: '捡到一枚贝壳', timestamp: '10:00' }];
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
      ostrel_open_conversations: JSON.stringify([
        { id: 'sea', title: '海边', messages },
        { id: 'hills', title: '山里', messages: [] },
      ]),
    });
    let release = () => {};
    const page = await open(async (context) => (release = await holdRest(context)), PHONE);
    const row = (title: string) => page.locator('.mm-conv-row', { hasText: title });
    await row('海边').tap();
    // This press and the next belong to 海边, which is left again before the code for them arrives.
    // At the end the message must be marked although its conversation was no longer open.
    await page.locator('#msg-shell .message-action-btn').tap();
    await page.tap('#mobileMoreBtn');
    await page.tap('#mobileBackBtn');
    await row('海边').click({ button: 'right' });
    await page.getByRole('menuitem', { name: '收藏对话' }).tap();
    await row('山里').click({ button: 'right' });
    await page.keyboard.press('Escape');
    await page.tap('[data-mobile-nav="memories"]');
    await page.tap('#initialTextInput');

    release();
    await allStarted(page);
    expect(await page.locator('#mobileShellSheet, #memoryPage').filter({ visible: true }).count()).toBe(0);
    expect(await page.locator('#textInput').isVisible()).toBe(true);
    await page.tap('#mobileBackBtn');
    // Exactly one star: 海边 was chosen in its menu, while the menu of 山里 was closed with Escape and
    // must have changed nothing.
    expect(await page.locator('.mm-conv-row .glyph-star').count()).toBe(1);
    await row('海边').locator('.glyph-star').waitFor();
    await row('海边').tap();
    await page.locator('#msg-shell').getByText('已收藏').waitFor();
  });

  test('a plug-in waits for no notice that the user has closed before it came', async () => {
    // Without `announcementAgreed`, which the other tests set, the notice appears.
    await shared.server.write({ ostrel_open_settings: '{}' });
    const code = `OstrelMods.register('early', (host) => host.on('app-ready', (detail) => (window.ready = detail)))`;
    let release = () => {};
    const page = await open(async (context) => {
      await addPlugin(context, code);
      release = await holdRest(context);
    });
    await page.locator('#announcementOverlay:not(.is-unseen)').waitFor();
    await page.keyboard.press('Escape');
    await page.locator('#announcementOverlay').waitFor({ state: 'hidden' });
    release();
    const ready = await page.waitForFunction(() => (window as any).ready);
    expect(await ready.jsonValue()).toEqual({ announcementPending: false });
  });

  // Each object becomes the place at which the page starts, through `prepareButtons`. With the two
  // devices below, the four rows make eight pages.
  test.each([
    ['the home view', { conversation: null }],
    ['a conversation', { conversation: 'sea' }],
    ['the favourites', { conversation: 'sea', page: 'notes' }],
    ['her memory', { conversation: 'sea', page: 'memory' }],
  ])('each button beside %s works, or its press is kept', async (_, place) => {
    const messages = [{ id: 'shell', role: 'assistant', text: '捡到一枚贝壳', timestamp: '10:00' }];
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
      ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: '海边', messages }]),
    });
    for (const device of [{}, PHONE]) {
      const page = await open(async (context) => {
        // The release function is dropped on purpose: the script stays away for the whole test, so
        // a button passes only by the code of the first frame or because its press is kept.
        await holdRest(context);
        await context.addInitScript(prepareButtons, place);
      }, device);
      // On a busy machine, the page shows itself before its buttons work.
      await page.waitForFunction(() => document.documentElement.dataset.uiWaits === undefined);
      expect(await page.evaluate(pressAll)).toEqual([]);
    }
  });

  test.each([
    ['Chrome or Edge', () => Reflect.deleteProperty(URL, 'canParse')],
    ['Safari', () => Reflect.deleteProperty(Promise, 'withResolvers')],
    ['Firefox', () => Reflect.deleteProperty(HTMLElement.prototype, 'popover')],
  ])('whoever has an old %s reads that they need a newer one, and nothing of the page runs', async (_, age) => {
    // A page made directly by the browser gets a context of its own, which the `afterEach` of
    // `stage` closes like the others.
    const page = await shared.browser.newPage({ baseURL: shared.server.url });
    await page.addInitScript(age);
    await page.goto('/');
    await page.getByRole('heading', { name: '这个浏览器太旧了' }).waitFor();
    expect(await page.evaluate(() => [document.scripts.length, 'Store' in window])).toEqual([2, false]);
  });

  test('the script that tells of old browsers is readable to them', async () => {
    const page = await (await fetch(shared.server.url)).text();
    // The lookahead keeps the first part from crossing the end of a script, so the match can't
    // begin at an earlier inline script and run on into this one. `[^]` also matches line breaks,
    // which a dot would not.
    const script = /<script>((?:(?!<\/script>)[^])*oldBrowser[^]*?)<\/script>/.exec(page)![1]!;
    expect(script).toContain('document.write');
    // Comments go first, since words such as `of` in them would match. The rest may hold no arrow,
    // template, `?.`, `??`, spread or newer keyword: a browser that can't parse one of these drops
    // the whole script, and its user would read nothing.
    expect(script.replace(/\/\/.*/g, '')).not.toMatch(/=>|`|\?[.?]|\.{3}|\b(?:const|let|class|async|of)\b/);
  });

  test.each(['client', 'dist'])('whoever opens the page in %s as a file reads how to start it', async (folder) => {
    const page = await shared.browser.newPage();
    // As if no server ran on this computer.
    await page.route('http://**', (route) => route.abort());
    await page.goto(`${pathToFileURL(ROOT)}/${folder}/index.html`);
    await page.getByText('npm start').waitFor();
  });
});
