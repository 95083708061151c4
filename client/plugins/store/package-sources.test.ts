/*
 * Checks which addresses a package download tries, and in which order, against a made-up store.
 * The steps share the folder that the module remembers, so their order counts: what one step
 * remembers leads the list of the next.
 */
import { expect, test, vi } from 'vitest';
import { packageMirrorUrls, rememberSource } from './package-sources.ts';

/**
 * The mock's factory is moved above the imports, so what it reads must be hoisted too.
 */
const { SITE, CDN, MIRRORS } = vi.hoisted(() => ({
  SITE: 'https://pages.example/shop',
  CDN: 'https://cdn.network.example/gh/shop',
  MIRRORS: ['https://fast.network.example/gh/shop', 'https://near.network.example/gh/shop'],
}));
vi.mock('../../../common/addresses.ts', () => ({ STORE: { site: SITE, cdn: CDN, mirrors: MIRRORS } }));

const at = (base: string, file = 'it-1.0.zip') => `${base}/store/packages/${file}`;

test('packages of the published store have mirrors, and begin where the last one came from', () => {
  const asListed = at(CDN.toUpperCase(), 'It.zip?v=2');
  expect(packageMirrorUrls(asListed)).toEqual([asListed, ...[SITE, ...MIRRORS].map((base) => at(base, 'It.zip'))]);

  const others = [
    at('https://elsewhere.example'),
    // The folder next to the store's own.
    at('https://other.example/shop'),
    at(`${CDN}/fork`),
    `${SITE}/store/packages/old/it.zip`,
    `${SITE}/store/packages/it.zip#top`,
    `${SITE}/store/packages/it.tar`,
  ];
  for (const url of others) {
    expect(packageMirrorUrls(url)).toEqual([url]);
    rememberSource(url);
  }
  // None of the addresses above was remembered, or its folder would come first here.
  expect(packageMirrorUrls(at(SITE))).toEqual([SITE, ...MIRRORS].map((base) => at(base)));

  rememberSource(at(MIRRORS[1]!));
  expect(packageMirrorUrls(at(SITE))).toEqual([MIRRORS[1]!, SITE, MIRRORS[0]!].map((base) => at(base)));
  // A new host of the delivery network, which the index names directly.
  const named = at('https://new-1.network.example/gh/shop');
  // It gets no mirrors, as its folder is neither the site's nor the CDN's. It is still remembered,
  // since it differs from the CDN's only in the host's first part.
  expect(packageMirrorUrls(named)).toEqual([named]);
  rememberSource(named);
  expect(packageMirrorUrls(at(SITE))[0]).toBe(named);
});
