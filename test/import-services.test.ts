import { expect, test } from 'vitest';
import { DEFAULT_SETTINGS } from '../client/state/settings/defaults.ts';
import { PROVIDER_LISTS, SINGLE_SERVICES } from '../server/backup/services.ts';

test('an import asks about every setting that names the address of a service', () => {
  const named = Object.keys(DEFAULT_SETTINGS).filter((name) => /(url|endpoint|providers)$/i.test(name));
  expect(named.toSorted()).toEqual([...PROVIDER_LISTS, ...Object.keys(SINGLE_SERVICES)].toSorted());
});
