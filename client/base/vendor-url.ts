import { ADDRESSES } from '../../common/addresses.ts';

/**
 * Whether a URL's host is the vendor's domain or a subdomain of it. Only the host counts: this decides which
 * key is sent there.
 */
export function isVendorUrl(vendor: keyof typeof ADDRESSES, address: string): boolean {
  if (!URL.canParse(address)) return false;
  const domain = new URL(ADDRESSES[vendor]).hostname.replace(/^api\./, '');
  return `.${new URL(address).hostname}`.endsWith(`.${domain}`);
}
