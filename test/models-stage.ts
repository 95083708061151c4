/*
 * Holds what the tests of the models page share: screen sizes, short ways to a dialog and to the
 * page, and a set-up in which a fake provider stands behind the vendors' addresses.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach } from 'vitest';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { openSettingsTab } from './settings-panel.ts';
import { stage } from './stage.ts';

export const SHAPES = [
  ['wide', { width: 1280, height: 800 }],
  ['narrow', { width: 390, height: 844 }],
] as const;

export const dialog = (page: Page, title: string) => page.getByRole('dialog', { name: title });

export const openModels = (page: Page) => openSettingsTab(page, 'tab-model');

export const MODELS = ['bge-m3', 'deepseek-chat', 'deepseek-reasoner', 'jina-reranker-v2-base-multilingual'];

const vendorsAt = (url: string) => ({ deepseek: url, anthropic: url, siliconflow: url, jina: url });

/** An empty server, and a provider that answers at every address. */
export function newcomer() {
  // The hooks fill this one object later, so callers can take it apart while the tests are still
  // being collected.
  const provider = {} as FakeProvider;
  beforeAll(async () => void Object.assign(provider, await startFakeProvider()));
  afterAll(() => provider.close());
  // Undoes the answer that the test before may have set.
  beforeEach(() => provider.answer(speaks({ key: 'sk', models: MODELS, text: '你来了。', chunks: 3 })));
  // A function, because the provider has no url until it has started.
  const shared = stage(() => ({ OSTREL_ADDRESSES: JSON.stringify(vendorsAt(provider.url)) }));
  return { provider, open: shared.open, server: () => shared.server };
}
