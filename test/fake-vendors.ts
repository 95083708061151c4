import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { fetchFrom, speaks } from './provider-dialects.ts';

/** One provider under the addresses of all vendors, for a whole test file. It knows the key "sk". */
export function fakeVendors(): FakeProvider {
  const vendors = {} as FakeProvider;
  beforeAll(async () => {
    Object.assign(vendors, await startFakeProvider());
    vi.stubGlobal('fetch', fetchFrom(vendors));
  });
  beforeEach(() => {
    vendors.requests.length = 0;
    vendors.answer(speaks({ key: 'sk' }));
  });
  afterAll(() => vendors.close());
  return vendors;
}
