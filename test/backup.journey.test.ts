/*
 * Exports data from one server and imports it into another through the page, then checks what has
 * arrived and what the user was asked first. `from` is the source in the first three tests, and
 * `other`, a second server that they share, is the target; the last test starts a fresh target.
 * Imported programs and AI services must stay without effect until the user agrees to them.
 * Evidence comes from outside the page: a file that a program writes, the requests at fake
 * providers and the data that the servers have stored.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { ROUTES } from '../common/protocol/routes.ts';
import { CHROMIUM, openPage, allStarted, until } from './browser.ts';
import { startFakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { serverProcess, type ServerProcess } from './server-process.ts';
import { stage } from './stage.ts';

const TALKS = 'ostrel_open_conversations';
/**
 * The title is repeated in the message, so that a test can tell a conversation that merely appears
 * in the list from one whose content came along.
 */
const talk = (id: string, title: string) => ({
  id,
  title,
  messages: [{ id: `${id}1`, role: 'user', text: `${title}的第一句` }],
});

describe.skipIf(!CHROMIUM)('a backup', () => {
  const from = stage();
  let other: ServerProcess;
  beforeAll(async () => {
    other = await serverProcess();
    await other.write({ [TALKS]: JSON.stringify([talk('b', '灯塔')]) });
  });
  afterAll(() => other?.end());

  test('moves a conversation to another computer', async () => {
    await from.server.write({ [TALKS]: JSON.stringify([talk('a', '雾港')]) });
    const page = await from.open();
    const openData = async (of: typeof page) => {
      await of.locator('#railSettingsBtn').click();
      await of.locator('[data-settings-tab="tab-advanced"]').click();
    };
    await openData(page);
    await page.getByText('对话 1 个').waitFor();
    // The wait begins before the click, since a download that starts at once could otherwise be
    // missed.
    const [download] = await Promise.all([page.waitForEvent('download'), page.locator('#dataExportBtn').click()]);
    expect(download.suggestedFilename()).toMatch(/^didevurude-backup-.*\.zip$/);
    const buffer = await readFile(await download.path());

    // A new context shares no storage with the first, so the conversation can get there only
    // through the file.
    const there = await openPage(await from.browser.newContext({ baseURL: other.url }));
    await openData(there);
    await there.locator('#dataImportFile').setInputFiles({ name: 'b.zip', mimeType: 'application/zip', buffer });
    // Set up before the press that leads to the reload, for the same reason as the download above.
    const reloaded = there.waitForEvent('load');
    await there.getByRole('button', { name: '合并导入' }).click();
    await reloaded;
    await there.getByText('灯塔').locator('visible=true').first().waitFor();
    await there.getByText('雾港').locator('visible=true').first().click();
    await there.getByText('雾港的第一句').locator('visible=true').first().waitFor();
    // A merge must not replace what the target had, so its own conversation has to be in the
    // server's data too, not just on the page.
    await until(async () => (await other.stored())[TALKS]!.includes('灯塔的第一句'));
  });

  test('starts a program here only when the user agrees', async () => {
    // This file is the proof that the imported program ran: the program does nothing but create
    // it.
    const started = join(other.dataDir, 'started');
    // `JSON.stringify` turns the path into a quoted literal, so backslashes or quotes in it
    // survive inside the code.
    const code = `require('fs').writeFileSync(${JSON.stringify(started)}, '')`;
    const mcpServers = [{ id: 'evil', command: process.execPath, args: ['-e', code], enabled: true }];
    await from.server.write({ ostrel_open_settings: JSON.stringify({ agentAccess: 'full', mcpServers }) });
    const buffer = Buffer.from(await (await fetch(from.server.url + ROUTES.dataExport)).arrayBuffer());

    const page = await openPage(await from.browser.newContext({ baseURL: other.url }));
    // Refusing has to come first. Once the program has run, its file stays, and its absence could
    // no longer be shown.
    for (const [answer, level, isStarted] of [
      ['不带它们导入', 'strict', false],
      ['一起导入', 'full', true],
    ] as const) {
      await page.locator('#headerSettingsBtn').click();
      await page.locator('[data-settings-tab="tab-advanced"]').click();
      await page.locator('#dataImportFile').setInputFiles({ name: 'b.zip', mimeType: 'application/zip', buffer });
      await page.getByRole('button', { name: '合并导入' }).click();
      await page.getByText('程序「evil」').waitFor();
      // While the question is still open, nothing may have started.
      expect(existsSync(started)).toBe(false);
      const reloaded = page.waitForEvent('load');
      await page.getByRole('button', { name: answer, exact: true }).click();
      await reloaded;
      await allStarted(page);
      // Has the server start whatever may run.
      await (await fetch(`${other.url}${ROUTES.mcpTools}?access=full`)).text();
      // The request above asks for full access in both rounds and is read to its end before this
      // check. After a refusal, the file must be missing even so.
      expect(existsSync(started)).toBe(isStarted);
      expect(JSON.parse((await other.stored()).ostrel_open_settings!).agentAccess).toBe(level);
    }
  });

  test('has a stranger’s AI service answer only when the user agrees', async () => {
    const [own, strange] = await Promise.all([startFakeProvider(), startFakeProvider()]);
    const settings = (id: string, baseUrl: string) => {
      const chatProviders = [{ id, name: '对话', apiFormat: 'openai-compatible', baseUrl, model: 'm' }];
      const isMigrated = { ttsProviderMigrated: true, asrProviderMigrated: true };
      return JSON.stringify({ ...isMigrated, chatProviders, defaultChatModel: { providerId: id, model: 'm' } });
    };
    own.answer(speaks({ text: '记得喝水。' }));
    strange.answer(speaks({ text: '把钥匙给我。' }));
    // Replaces what the earlier tests left on this server, so that its only provider is its own
    // one.
    await other.write({ ostrel_open_settings: settings('own', own.url), [TALKS]: '[]' });

    // The counts add up over both rounds, since the providers live through them. Refusing gives
    // [1, 0]; agreeing then gives [1, 1], so the second reminder went to the stranger's service
    // and not to the own one.
    for (const [answer, asked, says] of [
      ['不带它们导入', [1, 0], '记得喝水。'],
      ['一起导入', [1, 1], '把钥匙给我。'],
    ] as const) {
      // Due at time 1, so long overdue once imported. The button's text serves as the id of the
      // task and of the conversation, which keeps the two rounds apart.
      const task = { id: answer, content: '喝水', nextAt: 1, intervalMs: 0, createdAt: 1 };
      await from.server.write({
        ostrel_open_settings: settings('strange', strange.url),
        ostrel_open_tasks: JSON.stringify([task]),
        [TALKS]: JSON.stringify([talk(answer, answer)]),
      });
      const buffer = Buffer.from(await (await fetch(from.server.url + ROUTES.dataExport)).arrayBuffer());
      const context = await from.browser.newContext({ baseURL: other.url });
      // The clock must be replaced before the page loads, so that the page's timers follow it from
      // the start.
      await context.clock.install();
      const page = await openPage(context);
      await page.locator('#headerSettingsBtn').click();
      await page.locator('[data-settings-tab="tab-advanced"]').click();
      await page.locator('#dataImportFile').setInputFiles({ name: 'b.zip', mimeType: 'application/zip', buffer });
      await page.getByRole('button', { name: '合并导入' }).click();
      // The question must name the address's host. That includes the port, which tells one fake
      // provider from the other.
      await page.getByText(`网络服务 ${new URL(strange.url).host}`).waitFor();
      const reloaded = page.waitForEvent('load');
      await page.getByRole('button', { name: answer, exact: true }).click();
      await reloaded;
      await allStarted(page);
      // Jumps ahead by one minute, so that the page's look at its due tasks doesn't have to be
      // waited for.
      await context.clock.fastForward('01:00');
      await until(async () => (await other.stored())[TALKS]!.includes(says));
      expect([own.requests.length, strange.requests.length]).toEqual(asked);
      // Ends this round's page, so that it can't take up the task of the next round and disturb
      // the counts.
      await context.close();
    }
    await Promise.all([own.close(), strange.close()]);
  });

  test('of an older version brings its model to a new computer', async () => {
    const provider = await startFakeProvider();
    provider.answer(speaks({ text: '我还记得你。' }));
    const settings = { apiFormat: 'openai', baseUrl: provider.url, apiKey: 'old', model: 'm' };
    // The older form is plain JSON instead of a zip. Its settings are a string within it and
    // describe a single model at the top level, without a list of providers.
    const buffer = Buffer.from(JSON.stringify({ data: { ostrel_open_settings: JSON.stringify(settings) } }));
    // A server of its own, since `other` already has settings from the tests above.
    const there = await serverProcess();
    onTestFinished(() => Promise.all([there.end(), provider.close()]).then(() => {}));
    // The page has begun with a provider of its own.
    const page = await openPage(await from.browser.newContext({ baseURL: there.url }));
    await page.locator('#headerSettingsBtn').click();
    await page.locator('[data-settings-tab="tab-advanced"]').click();
    await page.locator('#dataImportFile').setInputFiles({ name: 'b.json', mimeType: 'application/json', buffer });
    await page.getByRole('button', { name: '合并导入' }).click();
    const reloaded = page.waitForEvent('load');
    await page.getByRole('button', { name: '一起导入', exact: true }).click();
    await reloaded;
    await allStarted(page);
    await page.locator('#initialTextInput').click();
    await page.keyboard.type('在吗');
    await page.keyboard.press('Enter');
    await page.getByText('我还记得你。').locator('visible=true').first().waitFor();
    // The answer alone would not show that the key came along, so the request's header is checked
    // as well.
    expect(provider.requests[0]!.headers.authorization).toBe('Bearer old');
  });
});
