import { ADDRESSES } from '../../../common/addresses.ts';

/**
 * Whether an address lies on a vendor's own domain or a subdomain of it. The vendor's name
 * elsewhere in the address proves nothing: keys are sent by this answer.
 */
export function belongsTo(vendor: keyof typeof ADDRESSES, address: string): boolean {
  if (!URL.canParse(address)) return false;
  const domain = new URL(ADDRESSES[vendor]).hostname.replace(/^api\./, '');
  return `.${new URL(address).hostname}`.endsWith(`.${domain}`);
}
