/**
 * Measures what people wait for, each beside a yardstick from the same run. The arguments name single measurements;
 * without any, all run.
 */
import { cp, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser } from 'playwright-core';
import { startServer } from '../server/app.ts';
import { readConfig } from '../server/config.ts';
import { launchBrowser } from '../test/browser.ts';
import { type FakeProvider, startFakeProvider } from '../test/fake-provider.ts';
import { measureBackup } from './backup.ts';
import { measureDictation } from './dictation.ts';
import { measureLargeMemory } from './large-memory.ts';
import { measureLongHistory } from './long-history.ts';
import { measureManyConversations } from './many-conversations.ts';
import { printHead, printRow, type Rows } from './measure.ts';
import { measureOpenConversation } from './open-conversation.ts';
import { measureOpenPage } from './open-page.ts';
import { measurePageStart } from './page-start.ts';
import { measurePhone } from './phone.ts';
import { measurePluginDownload } from './plugin-download.ts';
import { measureMessageButtons, measurePluginStart } from './plugins.ts';
import { measurePromptReuse } from './prompt-reuse.ts';
import { measureRefusals } from './refusals.ts';
import { measureRemembering } from './remembering.ts';
import { measureServerStart } from './server-start.ts';
import { measureWrites } from './store-writes.ts';
import { measureTenYears } from './ten-years.ts';
import { measureVoice } from './voice.ts';
import { measureWrongAnswers } from './wrong-answers.ts';

/**
 * What a measurement gets to work with. It is built anew for each one in `measure` and torn down
 * after the last row, so nothing from it may be kept.
 */
interface Stage {
  browser: Browser;
  provider: FakeProvider;
  /** The address of a server in this process, whose page also has an empty one beside it. */
  url: string;
  dataDir: string;
}

/**
 * The keys are the names for the command line, and their order is that of a full run. The entries
 * take from the stage what they need; those that take nothing, such as `backup`, still have it
 * built for them.
 */
const MEASUREMENTS: Readonly<Record<string, (stage: Stage) => Rows>> = {
  'server-start': () => measureServerStart(),
  backup: () => measureBackup(),
  'page-start': ({ browser, url }) => measurePageStart(browser, url),
  'store-writes': ({ url, dataDir }) => measureWrites(url, dataDir),
  'open-conversation': ({ browser, url, provider }) => measureOpenConversation(browser, url, provider),
  'open-page': ({ browser, provider }) => measureOpenPage(browser, provider),
  'long-history': ({ browser, provider }) => measureLongHistory(browser, provider),
  'many-conversations': ({ browser }) => measureManyConversations(browser),
  phone: ({ browser, provider }) => measurePhone(browser, provider),
  'plugin-start': ({ browser }) => measurePluginStart(browser),
  'plugin-buttons': ({ browser }) => measureMessageButtons(browser),
  'plugin-download': ({ browser }) => measurePluginDownload(browser),
  voice: ({ browser, url, provider }) => measureVoice(browser, url, provider),
  // Takes no `browser`, because the microphone needs switches that are set when a browser is
  // launched.
  dictation: ({ url, provider }) => measureDictation(url, provider),
  refusals: ({ browser }) => measureRefusals(browser),
  remembering: ({ browser, provider }) => measureRemembering(browser, provider),
  'prompt-reuse': ({ browser, provider }) => measurePromptReuse(browser, provider),
  'wrong-answers': ({ browser, provider }) => measureWrongAnswers(browser, provider),
  'large-memory': ({ browser, provider }) => measureLargeMemory(browser, provider),
  'ten-years': ({ browser, provider }) => measureTenYears(browser, provider),
};

const all = Object.keys(MEASUREMENTS);
const named = process.argv.slice(2);
/**
 * Names are checked before anything starts, so a typing error in the last one doesn't cost the
 * time of those before it.
 */
const unknown = named.filter((name) => !all.includes(name));
if (unknown.length > 0) {
  console.error(`没有「${unknown.join('」「')}」这项测量。可以测的有：\n${all.join('\n')}`);
  process.exit(1);
}
// One after another, since measurements that ran together would slow each other down. A name given
// twice runs twice.
for (const name of named.length > 0 ? named : all) {
  printHead(name);
  await measure(MEASUREMENTS[name]!);
}

/** Runs a measurement with a server and a browser of its own, so that it gives the same alone as among the others. */
async function measure(rows: (stage: Stage) => Rows) {
  const folder = await mkdtemp(join(tmpdir(), 'ostrel-bench-'));
  // Port 0 lets the system choose a free one, so the address must be taken from `server.url`. The
  // data go into the temporary folder, which is removed at the end.
  const config = readConfig({ OSTREL_DATA_DIR: join(folder, 'data'), OSTREL_LOG_LEVEL: 'CRITICAL', OSTREL_PORT: '0' });
  const pageDir = join(folder, 'page');
  // The page is copied because `empty.html` is added to it, and the real folder must stay as it
  // is.
  await cp(config.pageDir, pageDir, { recursive: true });
  await writeFile(join(pageDir, 'empty.html'), '<!doctype html><title>empty</title>x');
  const provider = await startFakeProvider();
  const server = await startServer({ ...config, pageDir });
  const browser = await launchBrowser();
  try {
    // A row is printed as soon as it is yielded, and the generator goes on after that. If it
    // throws, the rows before it have been printed already.
    for await (const row of rows({ browser, provider, url: server.url, dataDir: config.dataDir })) printRow(row);
  } finally {
    // Also runs when a measurement fails. The browser goes first, as its pages may still talk to
    // the server, and the folder last, as the server keeps its data there.
    await browser.close();
    await server.close();
    await provider.close();
    await rm(folder, { recursive: true });
  }
}
