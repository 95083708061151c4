/*
 * Loads a plug-in that names another in its after list, and follows the state of both through a
 * reload and a later switch.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { install, installSample, standInForBrowser } from '../../test/plugin-browser.ts';
import { changeElsewhere, emptyStore } from '../../test/memory-store.ts';
import { OstrelMods, startMods } from './index.ts';

const stateOf = (id: string) => OstrelMods.find(id)?.state;

beforeAll(() => {
  standInForBrowser();
  startMods();
});

test('x', async () => {
  installSample('dice');
  installSample('tabletop');
  installSample('clumsy');
  localStorage.setItem('clumsy', 'factory');
  install({ id: 'careful', after: ['clumsy'], defaultEnabled: true }, { 'index.js': '' });
  await OstrelMods.reload();
  expect(stateOf('careful')).toBe('blocked');
  localStorage.setItem('clumsy', '');
  // Only clumsy is switched on, yet careful must become ready too, without another reload.
  await OstrelMods.setEnabled('clumsy', true);
  expect(stateOf('clumsy')).toBe('ready');
  expect(stateOf('careful')).toBe('ready');
});
