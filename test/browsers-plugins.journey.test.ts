/*
 * Takes plug-ins through their life in real browsers: packages are zipped, posted to the test's
 * own server, and then switched on and off by calls in the page or by stored records. What a
 * plug-in defines or draws is read back from inside the page, since `OstrelMods` and `OstrelOps`
 * are globals there. The last test turns the fake provider into a foreign store and judges the
 * page by the headers that it sent.
 */
import { expect, test } from 'vitest';
import { zip } from '../store/zip.ts';
import { until } from './browser.ts';
import { inEachBrowser, shows } from './browsers-stage.ts';
import { json } from './fake-provider.ts';
import { sampleFiles } from './sample-plugins.ts';

inEachBrowser((stage) => {
  // Hooks assign `server` and `provider` to `stage` later, and renew the server before each test,
  // so those two must be read from `stage` inside a test. The functions taken here exist from the
  // start.
  const { newPage, open } = stage;

  async function upload(id: string, files: Parameters<typeof zip>[0]) {
    const reply = await fetch(`${stage.server.url}/api/plugins/install?name=${id}.zip`, {
      method: 'POST',
      headers: { 'content-type': 'application/zip' },
      body: zip(files),
    });
    expect(await reply.json()).toMatchObject({ ok: true });
  }

  test('runs a plug-in', async () => {
    for (const id of ['dice', 'tabletop']) await upload(id, sampleFiles(id));
    const page = await open();
    await page.evaluate(() => window.OstrelMods.reload().then(() => window.OstrelMods.setEnabled('tabletop', true)));
    await page.click('#headerModSlot button');
    await shows(page, '.tabletop-last', '上次：6 面骰');
    // Many draw anew, and only once they have asked a server. Without content, their place takes no room.
    const looks = await page.evaluate(async () => {
      const box = document.querySelector('#sidebarModSlot > *')!;
      // `childNodes` is live and would be empty after the first round, so the nodes are copied to
      // be put back.
      const drawn = [...box.childNodes];
      const found: string[] = [];
      for (const nodes of [[], drawn]) {
        box.replaceChildren(...nodes);
        // The second callback runs a frame later, once the new children have been laid out, so
        // what reacts to them has had its turn.
        await new Promise((shown) => requestAnimationFrame(() => requestAnimationFrame(shown)));
        found.push(getComputedStyle(box.parentElement!).display);
      }
      return found;
    });
    expect(looks).toEqual(['block', 'flex']);
  });

  test('stays open for a plug-in that loads it anew as soon as it starts, or after a while', async () => {
    // One plug-in serves both cases, told apart by the query. Without `?late` it also clears
    // `sessionStorage`, so a note kept there about the last load is gone when the page starts
    // again.
    const hasty = `() => {
      if (location.search === '?late') return void setTimeout(location.reload.bind(location), 1500);
      sessionStorage.clear();
      location.reload();
    }`;
    for (const [id, start] of Object.entries({ calm: '() => {}', hasty, tidy: '() => {}' })) {
      await upload(id, { 'index.js': `OstrelMods.register('${id}', ${start})` });
      await stage.server.write({ [`ostrel_plugin_${id}`]: '1' });
    }
    // Where only the time tells who is to blame, the page takes a while, so both go side by side.
    const staysOpen = async (query: string) => {
      const page = await newPage();
      await page.goto(`${stage.server.url}/${query}`).catch(() => {});
      // While it is being replaced, the page answers nothing.
      const states = () =>
        page
          .evaluate(() =>
            window.OstrelMods.list()
              .map(({ id, state }) => `${id} ${state}`)
              .join(),
          )
          .catch(() => '');
      await until(async () => (await states()) === 'calm ready,hasty error,tidy ready', 60_000);
    };
    await Promise.all(['', '?late'].map(staysOpen));
  });

  test('knows whose operations to take away, and runs no page of a plug-in that is off', async () => {
    // `index.js` defines its four operations after an await, from a timer, from a promise and from
    // an imported module, so none of them comes while the registered function is still in its
    // first synchronous run.
    const files = {
      'help.html': '<p>off</p><script>document.querySelector("p").textContent = "on"</script>',
      'module.js': "OstrelOps.define({ name: 'module', tool: 'in_module' })",
      'index.js': `OstrelMods.register('band', async (host) => {
        await new Promise((done) => setTimeout(done));
        OstrelOps.define({ name: 'pause', tool: 'after_pause' });
        setTimeout(OstrelOps.define, 0, { name: 'timer', tool: 'by_timer' });
        Promise.resolve({ name: 'promise', tool: 'by_promise' }).then(OstrelOps.define);
        await import(host.assetUrl('module.js'));
      })`,
    };
    await upload('band', files);
    const help = await newPage();
    const openHelp = async () => {
      await help.goto(`${stage.server.url}/mods/band/help.html`);
      return help.evaluate(() => document.querySelector('p')!.textContent);
    };
    expect(await openHelp()).toBe('off');

    const page = await open();
    const turn = (on: boolean) =>
      page.evaluate((isOn) => window.OstrelMods.reload().then(() => window.OstrelMods.setEnabled('band', isOn)), on);
    const offers = (count: number) =>
      page.until(
        (wanted) =>
          ['pause', 'timer', 'promise', 'module'].filter((name) => window.OstrelOps.get(name)).length === wanted,
        count,
      );
    await turn(true);
    expect(await openHelp()).toBe('on');
    await offers(4);
    await turn(false);
    await offers(0);
    // A page runs a module once per address, so reaching four again also shows that `module`
    // returns although `module.js` was imported before.
    await upload('band', files);
    await turn(true);
    await offers(4);
  });

  test('asks another store for its index, its news and a plug-in without saying where the page is', async () => {
    const sample = zip(sampleFiles('dice'));
    const before = stage.provider.requests.length;
    const asked = () => stage.provider.requests.slice(before);
    stage.provider.answer((request, reply) => {
      if (request.path.endsWith('.zip')) return void reply.end(sample);
      const dice = { id: 'dice', name: '骰子', version: '1.0.0', downloadUrl: 'packages/dice.zip' };
      return json({ plugins: [dice] })(request, reply);
    });
    await stage.server.write({ ostrel_market_url: `${stage.provider.url}/index.json` });
    const page = await open();
    await page.evaluate(() => (globalThis as any).OstrelMarket.open());
    await page.click('[aria-label="骰子"] .btn-soft');
    // Both requests must have come before the headers are checked, or the loop could pass without
    // having seen them.
    await until(() => asked().some(({ path }) => path.endsWith('.zip')));
    await until(() => asked().some(({ path }) => path === '/announcements.json'));
    for (const { headers } of asked()) expect([headers.origin, headers.referer]).toEqual(['null', undefined]);
    await shows(page, 'body', '已安装 骰子');
  });
});
