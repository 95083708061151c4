/** Measures what people wait for, each beside a yardstick from the same run, and prints one table. */
import { cp, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startServer } from '../server/app.ts';
import { readConfig } from '../server/config.ts';
import { launchBrowser } from '../test/browser.ts';
import { startFakeProvider } from '../test/fake-provider.ts';
import { measureBackup } from './backup.ts';
import { measureDictation } from './dictation.ts';
import { measureLargeMemory } from './large-memory.ts';
import { measureLongHistory } from './long-history.ts';
import { measureManyConversations } from './many-conversations.ts';
import { printRows } from './measure.ts';
import { measureOpenConversation } from './open-conversation.ts';
import { measurePageStart } from './page-start.ts';
import { measurePluginDownload } from './plugin-download.ts';
import { measurePlugins } from './plugins.ts';
import { measureRemembering } from './remembering.ts';
import { measureServerStart } from './server-start.ts';
import { measureWrites } from './store-writes.ts';
import { measureVoice } from './voice.ts';
import { measureWrongAnswers } from './wrong-answers.ts';

const folder = await mkdtemp(join(tmpdir(), 'ostrel-bench-'));
const provider = await startFakeProvider();
const config = readConfig({ OSTREL_DATA_DIR: join(folder, 'data'), OSTREL_LOG_LEVEL: 'CRITICAL', OSTREL_PORT: '0' });
const pageDir = join(folder, 'page');
await cp(config.pageDir, pageDir, { recursive: true });
await writeFile(join(pageDir, 'empty.html'), '<!doctype html><title>empty</title>x');

const server = await startServer({ ...config, pageDir });
const browser = await launchBrowser();
try {
  printRows([
    ...(await measureServerStart()),
    ...(await measureBackup()),
    await measurePageStart(browser, server.url),
    await measureWrites(server.url, config.dataDir, 2_000),
    await measureWrites(server.url, config.dataDir, 200_000),
    ...(await measureOpenConversation(browser, server.url, provider)),
    ...(await measureLongHistory(browser, provider)),
    ...(await measureManyConversations(browser)),
    ...(await measurePlugins(browser)),
    ...(await measurePluginDownload(browser)),
    await measureVoice(browser, server.url, provider),
    ...(await measureDictation(server.url, provider)),
    ...(await measureRemembering(browser, provider)),
    ...(await measureWrongAnswers(browser, provider)),
    ...(await measureLargeMemory(browser, provider)),
  ]);
} finally {
  await browser.close();
  await server.close();
  await provider.close();
  await rm(folder, { recursive: true });
}
