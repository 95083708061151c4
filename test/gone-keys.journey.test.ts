/*
 * Starts from settings of the oldest shape, deletes the providers one kind after the other, and
 * checks after each deletion which keys are left. A key counts as left in three places: the store,
 * an exported backup, and the headers of requests that reach the fake provider. The order of
 * `KEYS` drives the loop and also the comparisons, because each list is filtered from it and
 * compared as an array.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { readZip } from '../common/plugins/zip.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { CHROMIUM } from './browser.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

/** Rerank needs what embedding has found, and everything else needs the chat. */
const KEYS = { asr: 'sk-asr', tts: 'sk-tts', rerank: 'sk-rerank', embedding: 'sk-embedding', chat: 'sk-chat' };

/** As the oldest versions stored them, keys among the settings. */
function oldSettings(url: string) {
  // Embedding and rerank reuse this entry under the ids `e` and `r`, by which `chatProviderKeys`
  // holds their keys. The other three keys lie in fields of their own, so both ways of storing are
  // covered.
  const provider = { id: 'p', name: '甲', apiFormat: 'openai-compatible', baseUrl: `${url}/v1`, model: 'm' };
  return {
    announcementAgreed: true,
    baseUrl: `${url}/v1`,
    model: 'm',
    apiKey: KEYS.chat,
    ttsProvider: 'openai-tts',
    ttsLang: 'chinese',
    openaiTtsBaseUrl: `${url}/v1`,
    openaiTtsApiKey: KEYS.tts,
    asrProvider: 'aliyun',
    dashscopeAsrBaseUrl: `${url}/generation`,
    asrApiKey: KEYS.asr,
    embeddingProviders: [{ ...provider, id: 'e' }],
    defaultEmbeddingProviderId: 'e',
    rerankProviders: [{ ...provider, id: 'r' }],
    defaultRerankProviderId: 'r',
    chatProviderKeys: { e: KEYS.embedding, r: KEYS.rerank },
  };
}

/**
 * Two of the three share 海边 with the question that is asked below, the third doesn't.
 */
const MEMORIES = { preference: ['喜欢海边的日落', '喜欢海边的灯塔', '喜欢喝茶'] };

describe.skipIf(!CHROMIUM)('on an installation that comes from the oldest version', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  /** All of the keys that lie in the store, and all in a backup. */
  async function kept() {
    // Unpacks each file of the backup before the search, since a key wouldn't be readable in
    // compressed data. The keys are plain ASCII without quotes, so they look the same in JSON and
    // in bytes.
    const reply = await fetch(shared.server.url + ROUTES.dataExport);
    const files = await Promise.all(readZip(new Uint8Array(await reply.arrayBuffer())).map((file) => file.unpack()));
    const backup = Buffer.concat(files);
    const stored = JSON.stringify(await shared.server.stored());
    const keys = Object.values(KEYS);
    return { stored: keys.filter((key) => stored.includes(key)), exported: keys.filter((key) => backup.includes(key)) };
  }

  // Looks only at requests since the list was last emptied, and gives the keys in the order of
  // `KEYS`, however the requests arrived.
  const sent = () => {
    const headers = JSON.stringify(provider.requests.map((request) => request.headers));
    return Object.values(KEYS).filter((key) => headers.includes(key));
  };

  test('the keys of deleted providers are neither stored nor exported nor sent', async () => {
    provider.answer(speaks({ text: '走吧。' }));
    await shared.server.write({ ostrel_open_settings: JSON.stringify(oldSettings(provider.url)) });
    await fetch(shared.server.url + ROUTES.memoryCore, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ core: MEMORIES, dropIds: [], client: '' }),
    });

    let left = Object.values(KEYS);
    const page = await shared.open({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
    // The first round, with the empty kind, deletes nothing. It shows that the keys are found
    // while their providers exist, without which their absence later would prove nothing.
    for (const kind of ['', ...Object.keys(KEYS)]) {
      if (kind) {
        await page.click('#headerSettingsBtn');
        await page.click('[data-settings-tab="tab-model"]');
        await page.click('[data-model-view="providers"]');
        await page.click(`[data-model-filter="${kind}"]`);
        await page.click(`#${kind}ProviderList .prov-row`);
        await page.click('#modelDangerZone button');
        await page.getByRole('dialog', { name: '确认' }).getByText('确定').click();
        await page.locator(`#${kind}ProviderList .prov-empty`).waitFor();
        left = left.filter((key) => key !== KEYS[kind as keyof typeof KEYS]);
      }
      // Polls, because the page may still be writing when the empty list is already on view.
      await expect.poll(kept).toEqual({ stored: left, exported: left });

      // Empties the list before the reload, so that requests of the round before, with a key that
      // is now gone, don't count.
      provider.requests.length = 0;
      await page.reload();
      await page.locator('#initialTextInput, #textInput').locator('visible=true').click();
      await page.keyboard.insertText(`${kind}去海边吗`);
      await page.keyboard.press('Enter');
      // Without a chat provider no reply can come, and the page offers to add one instead.
      if (kind === 'chat') await page.getByRole('button', { name: '去添加' }).waitFor();
      else await page.locator('.message-item-ai', { hasText: '走吧。' }).last().waitFor();
      // Nothing is dictated here, so the key for speech recognition is never expected. After `asr`
      // and `tts` are deleted, for example, the keys for rerank, embedding and chat remain.
      await expect.poll(sent).toEqual(left.filter((key) => key !== KEYS.asr));
    }
  });
});
