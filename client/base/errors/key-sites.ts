/** Where a refused key may belong instead: some services have several addresses, each with keys of its own. */
import { serviceAt, SERVICES, type ServiceId, type Site } from '../../../common/services.ts';
import type { Gap } from '../gap.ts';

/** What a request was sent with. */
export interface Credentials {
  address: string;
  key: string;
}

/** All addresses of the services that have several. */
const SITES: readonly (Site & { service: ServiceId })[] = Object.entries(SERVICES).flatMap(([id, entry]) => {
  const { name, address, chat = '', sites = [] } = entry;
  const all: Site[] = sites.length > 0 ? [{ name, baseUrl: address + chat }, ...sites] : [];
  return all.map((site) => ({ ...site, service: id as ServiceId }));
});

/**
 * What the user can do about a refused key, or an account that seems empty, if the key may belong to another address.
 * `field` is the one to change if it certainly does.
 */
export function adviseOnSite(code: string, { address, key }: Credentials): { advice?: string; field?: Gap } {
  const isElsewhere = ({ baseUrl }: Site) => !URL.canParse(address) || new URL(baseUrl).host !== new URL(address).host;
  const owner = SITES.find(({ keyPrefix }) => keyPrefix && key.startsWith(keyPrefix));
  if (owner) {
    if (code !== 'APP_KEY_INVALID' || !isElsewhere(owner)) return {};
    const plan = `${SERVICES[owner.service].name} ${owner.name}`;
    return { advice: `这是 ${plan} 的 Key，要用它自己的接口地址：${owner.baseUrl}`, field: 'baseUrl' };
  }
  const others = SITES.filter((site) => {
    if (site.service !== serviceAt(address) || site.keyPrefix) return false;
    if (code === 'APP_KEY_INVALID') return isElsewhere(site);
    return code === 'MINIMAX_QUOTA_EXHAUSTED' && site.seemsUnpaid && !address.startsWith(site.baseUrl);
  }).map(({ name, baseUrl }) => `\n· ${name}：${baseUrl}`);
  if (others.length === 0) return {};
  return { advice: `这个 Key 也可能是这家服务另一个站点或套餐的。那样的话，把接口地址换成：${others.join('')}` };
}
