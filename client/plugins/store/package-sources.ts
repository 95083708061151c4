/** Where a package can be had: where the index says, and for one of the published store also on its mirrors. */
import { STORE } from '../../../common/addresses.ts';
import { addressIn } from './catalog/index.ts';

const PACKAGE = /^(.+\/store\/packages\/)([^/?#]+\.zip)(\?[^#]*)?$/i;

/** The folder from which a package has arrived last. Later ones begin there, so that a dead host costs its time once. */
let lastGoodFolder = '';

const foldersOf = (...bases: string[]) => bases.map((base) => addressIn(base, 'packages/')).filter(Boolean);

const has = (folders: string[], folder: string) => folders.some((each) => each.toLowerCase() === folder.toLowerCase());

/** The delivery network has the same files on all its hosts, whose names differ in the first part. */
const withoutHost = (address: string) => address.replace(/^https:\/\/[a-z\d-]+\./i, '');

/** The package's addresses, in the order in which they are tried. */
export function packageMirrorUrls(url: string): string[] {
  const [, folder = '', file = ''] = PACKAGE.exec(url) ?? [];
  if (!has(foldersOf(STORE.site, STORE.cdn), folder)) return [url];
  const others = foldersOf(STORE.site, ...STORE.mirrors).map((each) => each + file);
  return [...new Set([lastGoodFolder ? lastGoodFolder + file : url, url, ...others])];
}

/** To be called when a whole package has come from there. */
export function rememberSource(url: string) {
  const folder = PACKAGE.exec(url)?.[1] ?? '';
  const network = foldersOf(STORE.cdn, ...STORE.mirrors).map(withoutHost);
  if (has(foldersOf(STORE.site), folder) || has(network, withoutHost(folder))) lastGoodFolder = folder;
}
