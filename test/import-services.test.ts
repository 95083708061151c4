/*
 * Compares the lists of service settings with what patterns find among the default settings. A
 * setting added with an address or a key but left out of its list makes a test fail; both sides
 * are sorted, so order does not matter.
 */
import { expect, test } from 'vitest';
import { DEFAULT_SETTINGS } from '../client/state/settings/defaults.ts';
import { hideSecrets } from '../common/redaction.ts';
import { ADDRESS_SETTINGS, API_SECRET_NAMES, PROVIDER_LISTS } from '../common/service-settings.ts';

const namesOf = (isWanted: (name: string, value: unknown) => boolean) =>
  Object.entries(DEFAULT_SETTINGS)
    .filter(([name, value]) => isWanted(name, value))
    .map(([name]) => name)
    .toSorted();

test('an import asks about every setting that names the address of a service', () => {
  const named = namesOf((name, value) => /(url|endpoint|providers)$/i.test(name) || /^https?:/.test(String(value)));
  expect(named).toEqual([...PROVIDER_LISTS, ...Object.keys(ADDRESS_SETTINGS)].toSorted());
});

test('every setting that holds a key is stored as one, and the log knows its name', () => {
  // Each name is tried with the value 'key': where that comes back changed, the name counts as
  // secret.
  expect(namesOf((name) => hideSecrets(name, 'key') !== 'key')).toEqual(API_SECRET_NAMES.toSorted());
});
