/*
 * Checks the simulated shell of the phone from two sides: through the plug-ins that a page finds
 * in `OstrelShell`, and through direct calls, requests and the files in its data folder. Each test
 * has a new browser profile, but the phone's process and its files are shared. Tests that set
 * faults therefore take them back before they end.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { APP_FOLDERS } from '../common/protocol/server.ts';
import { CHROMIUM, until } from './browser.ts';
import { json, silence } from './fake-provider.ts';
import { phoneStage } from './phone-stage.ts';

describe.skipIf(!CHROMIUM)('the stand-in of the phone’s shell', () => {
  const stage = phoneStage();

  test('loads a file that it has written by its address, in its new state after each change', async () => {
    const page = await stage.openApp();
    const loaded = await page.evaluate(async () => {
      const { plugins, toLoadableUrl } = OstrelShell!;
      // The space, the `#` and the character outside ASCII test the encoding of the address: a
      // bare `#` would turn the rest of the path into a fragment.
      const file = { path: 'mods/纸 #1/index.js', directory: 'DATA' };
      const replies: unknown[] = [];
      // Both rounds use the same path, so a reply cached from the first would show up as a second
      // `one`.
      for (const data of ['one', 'two']) {
        await plugins!.OstrelFiles!.writeFile({ ...file, data, encoding: 'utf8', recursive: true });
        const { uri } = await plugins!.OstrelFiles!.getUri(file);
        const reply = await fetch(toLoadableUrl!(uri));
        replies.push(await reply.text(), reply.headers.get('content-type'));
      }
      return replies;
    });
    const type = 'text/javascript; charset=utf-8';
    expect(loaded).toEqual(['one', type, 'two', type]);
    expect(await readFile(join(stage.phone.dataDir, 'DATA/mods/纸 #1/index.js'), 'utf8')).toBe('two');
  });

  test('asks a provider, and gives up when the answer takes too long', async () => {
    const page = await stage.openApp();
    const post = (timeoutMs: number) =>
      page.evaluate((request) => OstrelShell!.plugins!.ByokHttp!.post!(request).catch((error: Error) => error.name), {
        url: stage.provider.url,
        headers: { 'X-Key': 'k' },
        body: '{}',
        timeoutMs,
      });
    // The first request gets a status of 429, which has to arrive as a reply and not as an error.
    // The second gets no answer, so its limit of 50 ms makes the call fail.
    stage.provider.answer(json({ error: '忙' }, 429), silence);
    expect(await post(5000)).toMatchObject({ ok: false, status: 429, body: '{"error":"忙"}' });
    expect(stage.provider.requests.at(-1)!.headers['x-key']).toBe('k');
    expect(await post(50)).toBe('Error');
  });

  test('has its server as late as the phone wants, and again after it has died', async () => {
    const { call } = stage.phone;
    const status = () => call('OstrelNode', 'status');
    await call('Simulation', 'setFaults', { serverDelay: 500 });
    const started = Date.now();
    // Two starts at the same time must both be accepted, and the clock runs from before them, so
    // the measured time includes the whole delay.
    await Promise.all([call('OstrelNode', 'start'), call('OstrelNode', 'start')]);
    await until(async () => (await status()).ready);
    expect(Date.now() - started).toBeGreaterThan(500);
    expect(await readdir(join(stage.phone.dataDir, 'DATA', APP_FOLDERS.server))).not.toEqual([]);

    await call('Simulation', 'killServer');
    // The pattern asks for at least one character: some reason must be given, whatever its words.
    expect(await status()).toMatchObject({ ready: false, started: false, lastError: expect.stringMatching(/./) });
    await call('Simulation', 'setFaults', { serverDelay: 0 });
    await call('OstrelNode', 'start');
    await until(async () => (await status()).ready);
  });

  test('saves a document where the user wants it', async () => {
    const page = await stage.openApp();
    // The first dialog gets the name of a folder typed in; `null` dismisses the second, which must
    // be reported as `cancelled`.
    const answers = ['下载', null];
    page.on('dialog', (dialog) => {
      const answer = answers.shift();
      return answer ? dialog.accept(answer) : dialog.dismiss();
    });
    const save = () =>
      page.evaluate(() => OstrelShell!.plugins!.OstrelExport!.saveText!({ data: '日志', fileName: 'log.txt' }));
    // The array's elements are awaited one after the other, so the first save meets the first
    // answer.
    expect([await save(), await save()]).toEqual([{ ok: true }, { ok: false, reason: 'cancelled' }]);
    expect(await readFile(join(stage.phone.dataDir, 'EXTERNAL_STORAGE/Download/log.txt'), 'utf8')).toBe('日志');
  });

  test('finds plug-ins that come late, and calls that fail or never answer', async () => {
    // The three kinds of trouble are a plug-in that is 200 ms late, one that must still be missing
    // when the page looks, and calls that fail or hang.
    await stage.phone.call('Simulation', 'setFaults', {
      pluginDelays: { OstrelNode: 200, ByokHttp: null },
      calls: { 'OstrelFiles.stat': 'fails', 'OstrelExport.saveText': 'hangs' },
    });
    const page = await stage.openApp();
    const result = await page.evaluate(async () => {
      const { OstrelFiles, OstrelExport, ByokHttp } = OstrelShell!.plugins!;
      const file = { path: '', directory: 'DATA' };
      // Silence can only be told by time: if the call hasn't answered after 300 ms, the timer wins
      // and gives its third argument, `silent`.
      const isSilent = Promise.race([
        OstrelExport!.saveText!({ data: '', fileName: 'a' }),
        new Promise((wait) => setTimeout(wait, 300, 'silent')),
      ]);
      return [await OstrelFiles!.stat(file).catch(() => 'failed'), await isSilent, ByokHttp];
    });
    // The late plug-in has to turn up in the same page, without a reload.
    await page.waitForFunction(() => OstrelShell!.plugins!.OstrelNode);
    await stage.phone.call('Simulation', 'setFaults', { pluginDelays: {}, calls: {} });
    expect(result).toEqual(['failed', 'silent', undefined]);
  });

  test('passes calls on in their order, whichever its server answers first', async () => {
    const { page, app } = await stage.openPhone();
    // Holds the first request for 300 ms and the second not at all, so the second would overtake
    // if both were sent at once.
    const holds = [300, 0];
    await page.route('**/OstrelDevice/updateOverlay', async (route) => {
      await new Promise((wait) => setTimeout(wait, holds.shift()));
      await route.continue();
    });
    const shown = await app.evaluate(async () => {
      const texts: string[] = [];
      // Replaces the overlay of the phone around the app by a recorder, which shows the order in
      // which the calls arrive.
      window.parent.phone!.device.updateOverlay = async ({ text }) => void texts.push(text);
      const { OstrelDevice } = OstrelShell!.plugins!;
      await Promise.all(['一', '二'].map((text) => OstrelDevice!.updateOverlay!({ text })));
      return texts;
    });
    expect(shown).toEqual(['一', '二']);
  });

  test('is open to its own page alone', async () => {
    // Bears the origin of another site, as a browser would send it from a page there.
    const foreign = { method: 'POST', body: '{}', headers: { origin: 'http://other.example' } };
    const reply = await fetch(`${stage.phone.url}/_shell/ByokSecrets/clearSecrets`, foreign);
    expect(reply.status).toBe(403);
    // Nor does it give files of the computer.
    expect((await fetch(`${stage.phone.url}/phone/%2e%2e%2fserver%2fmain.ts`)).status).toBe(404);
  });
});
