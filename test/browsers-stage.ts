import { afterAll, afterEach, beforeAll, beforeEach, describe } from 'vitest';
import { BROWSERS, launch, type AnyBrowser, type AnyPage, type BrowserName } from './any-browser.ts';
import { isWhole } from './browser.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { serverProcess, type ServerProcess } from './server-process.ts';

/** What the tests in one of the browsers share. */
interface BrowserStage {
  name: BrowserName;
  provider: FakeProvider;
  /** Has the `conversations`. What a page that closes still sends is no matter of the next test, so each has its own. */
  server: ServerProcess;
  /** A page with a profile of its own, which closes after the test. */
  newPage(): Promise<AnyPage>;
  /** Opens the page in such a profile, until everything has started. */
  open(): Promise<AnyPage>;
}

/** So many that the page lays out only a part of them at a time. */
export const MESSAGES = 400;

/** An empty conversation `sea`, and a `long` one of short and long messages. */
export const conversations = (length = MESSAGES) => [
  { id: 'sea', title: 'sea', messages: [] },
  {
    id: 'long',
    title: 'long',
    messages: Array.from({ length }, (_, at) => ({
      id: `m${at}`,
      role: at % 2 ? 'ai' : 'user',
      text: at % 2 ? `第${at}夜的回信。\n\n${'雾散之前，先把茶喝完。'.repeat((at * 7) % 40)}` : `第${at}夜`,
      timestamp: '20:15:00',
    })),
  },
];

export const shows = (page: AnyPage, selector: string, text: string) =>
  page.until(
    (wanted, words) => [...document.querySelectorAll(wanted)].some((element) => element.textContent?.includes(words)),
    selector,
    text,
  );

/** Sends the persona a message in a conversation. */
export async function writeIn(page: AnyPage, conversationId: string) {
  await page.click(`[data-conv-id="${conversationId}"]`);
  await page.click('#textInput');
  await page.type('haibian');
  await page.key('Enter');
}

/** Runs tests in each of the browsers: these side by side, the tests in one of them one after another. */
export function inEachBrowser(defineTests: (stage: BrowserStage) => void) {
  describe.concurrent.each(Object.keys(BROWSERS) as BrowserName[])('in %s', (name) => {
    describe.skipIf(!BROWSERS[name])('the page', { concurrent: false }, () => {
      let browser: AnyBrowser;
      const opened: AnyPage[] = [];
      const stage = {
        name,
        async newPage() {
          const page = await browser.newPage();
          opened.push(page);
          return page;
        },
        async open() {
          const page = await stage.newPage();
          await page.goto(stage.server.url);
          await page.until(isWhole);
          return page;
        },
      } as BrowserStage;
      beforeAll(async () => void ([stage.provider, browser] = await Promise.all([startFakeProvider(), launch(name)])));
      afterAll(async () => {
        await browser?.close();
        await stage.provider?.close();
      });

      beforeEach(async () => {
        stage.server = await serverProcess();
        await stage.server.write(sample(stage.provider.url));
      });
      afterEach(async () => {
        await Promise.all(opened.splice(0).map((page) => page.close()));
        await stage.server.end();
      });
      defineTests(stage);
    });
  });
}

function sample(providerUrl: string): Record<string, string> {
  const provided = { baseUrl: providerUrl, model: 'm' };
  const records = {
    ostrel_open_conversations: conversations(),
    ostrel_open_current_conv: 'sea',
    ostrel_open_settings: {
      announcementAgreed: true,
      chatProviders: [{ id: 'c', ...provided }],
      asrProviders: [{ id: 'a', apiFormat: 'aliyun', ...provided, baseUrl: `${providerUrl}/generation` }],
      defaultAsrProviderId: 'a',
      ttsProviders: [{ id: 't', apiFormat: 'openai-tts', baseUrl: `${providerUrl}/v1` }],
      ttsLang: 'chinese',
    },
    didevurude_open_api_secrets: { chatProviderKeys: { a: 'sk', c: 'sk', t: 'sk' } },
  };
  return Object.fromEntries(Object.entries(records).map(([key, value]) => [key, JSON.stringify(value)]));
}
