/*
 * Takes one plug-in through its life in the phone app: read from the store's index, downloaded,
 * installed, loaded and removed. `nativePluginsFetch` answers the requests to `/api/plugins`
 * inside the page, where otherwise a server would. The scripts that run are read from the same
 * `disk` that the app's file plug-in works on.
 */
import { expect, test, vi } from 'vitest';
import { zip } from '../../../store/zip.ts';
import { network, standInForBrowser } from '../../../test/plugin-browser.ts';
import { nativePluginsFetch, publishModRoot } from '../../platform/phone/plugins.ts';
import { OstrelMods } from '../host/index.ts';
import { fetchMarketIndex, marketIndex } from './catalog/index.ts';
import { installFromMarket } from './install.ts';
import { installedMap } from './installed.ts';
import { removeMod } from './removal.ts';

/**
 * Runs before the imports are evaluated, so that the modules find the app's shell from the start.
 */
const { disk } = await vi.hoisted(async () => {
  const phone = (await import('../../../test/phone-files.ts')).phoneFiles();
  globalThis.OstrelShell = { isNativePlatform: () => true, plugins: { OstrelFiles: phone.plugin } };
  return phone;
});

test('in the phone app, a plug-in comes from the store and runs without a server', async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  standInForBrowser();
  // Reads what the install has written, so the plug-in can only run if its package was unpacked to
  // this folder.
  network.readScript = (dir, file) => new TextDecoder().decode(disk.get(`DATA/mods/${dir}/${file}`)!);
  const entry = { id: 'lamp', name: '灯', version: '1.0', downloadUrl: 'https://store.test/lamp.zip' };
  const files = {
    'manifest.json': JSON.stringify({ ...entry, defaultEnabled: true }),
    'index.js': 'OstrelMods.register("lamp", () => ({}))',
  };
  // Any address not listed here rejects, as a real `fetch` does when a host can't be reached.
  vi.stubGlobal('fetch', async (address: string, request: RequestInit = {}) => {
    if (address.startsWith('/api/plugins')) return nativePluginsFetch(address, request);
    if (address.endsWith('/store/index.json')) return Response.json({ plugins: [entry] });
    if (address === entry.downloadUrl) return new Response(zip(files));
    throw new TypeError(`nobody answers at ${address}`);
  });
  globalThis.__nativeModsRootPromise = publishModRoot();

  await fetchMarketIndex();
  expect(await installFromMarket(marketIndex().entries[0]!)).toBe(true);
  expect(OstrelMods.list()).toMatchObject([{ id: 'lamp', state: 'ready' }]);
  expect(installedMap().has('lamp')).toBe(true);
  expect(await removeMod('lamp')).toMatchObject({ ok: true });
  // The host has to forget the plug-in as well, though its code was running until now.
  expect(OstrelMods.list()).toEqual([]);
});
