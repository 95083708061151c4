/** The sources of a package: the address in the index and, for a package of the published store, its mirrors. */
import { STORE } from '../../../common/addresses.ts';
import { addressIn } from './catalog/index.ts';

const PACKAGE = /^([^?#]+\/store\/packages\/)([^/?#]+\.zip)(\?[^#]*)?$/i;

/**
 * The folder from which the last package has arrived. Later downloads begin there, so that a dead host costs its time
 * once.
 */
let lastGoodFolder = '';

const foldersOf = (...bases: string[]) => bases.map((base) => addressIn(base, 'packages/')).filter(Boolean);

const has = (folders: string[], folder: string) => folders.some((each) => each.toLowerCase() === folder.toLowerCase());

/**
 * An address without its host's first part, the only difference between hosts of the delivery network: all have the
 * same files.
 */
const withoutHost = (address: string) => address.replace(/^https:\/\/[a-z\d-]+\./i, '');

/** The package's addresses, in the order in which they are tried. */
export function packageMirrorUrls(url: string): string[] {
  const [, folder = '', file = ''] = PACKAGE.exec(url) ?? [];
  if (!has(foldersOf(STORE.site, STORE.cdn), folder)) return [url];
  const others = foldersOf(STORE.site, ...STORE.mirrors).map((each) => each + file);
  return [...new Set([lastGoodFolder ? lastGoodFolder + file : url, url, ...others])];
}

/** Remembers a source. To be called when a whole package has come from there. */
export function rememberSource(url: string) {
  const folder = PACKAGE.exec(url)?.[1] ?? '';
  const network = foldersOf(STORE.cdn, ...STORE.mirrors).map(withoutHost);
  if (has(foldersOf(STORE.site), folder) || has(network, withoutHost(folder))) lastGoodFolder = folder;
}
