/*
 * Holds back the store's loading and checks that a plug-in's factory runs only afterwards, once,
 * and with what the user has stored.
 */
import { expect, test, vi } from 'vitest';
import { emptyStore } from '../../../../test/memory-store.ts';
import { installFactory, standInForBrowser } from '../../../../test/plugin-browser.ts';
import { OstrelMods, startMods } from '../index.ts';

/**
 * Hoisted, because `vi.mock` runs before the file's other statements.
 */
const read = vi.hoisted(() => Promise.withResolvers<void>());

vi.mock('../../../platform/store/index.ts', async () => ({
  ...(await import('../../../../test/memory-store.ts')),
  whenLoaded: read.promise,
}));

test('no plug-in starts on an empty storage while the store can’t be read', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  standInForBrowser();
  const remembered = vi.fn();
  installFactory({ id: 'eager', defaultEnabled: true }, ({ storage }) => remembered(storage.get('name')));
  startMods();
  // This pass and the one from `startMods` both wait for the store.
  const uploaded = OstrelMods.reload();
  // Time in which a pass that didn't wait would run the factory.
  await new Promise((wait) => setTimeout(wait, 50));
  expect(remembered).not.toHaveBeenCalled();

  emptyStore({ ostrel_mod_storage: { eager: { name: '旅人' } } });
  read.resolve();
  await uploaded;
  expect(remembered).toHaveBeenCalledExactlyOnceWith('旅人');
});
