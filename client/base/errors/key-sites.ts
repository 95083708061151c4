/** What a refused key itself tells: that it is several keys, or belongs to another address than the one that was asked. */
import { serviceAt, SERVICES, type ServiceId, type Site } from '../../../common/services.ts';
import type { Gap } from '../gap.ts';

/** What a request was sent with. */
export interface Credentials {
  address: string;
  key: string;
}

interface KeySite extends Site {
  service: ServiceId;
  /** Whether it is the service's usual address. */
  isMain: boolean;
}

/** All addresses of the services that have several, or whose keys show whose they are. */
const SITES: readonly KeySite[] = Object.entries(SERVICES).flatMap(([id, entry]) => {
  const { name, address, chat = '', keyPrefix, sites = [] } = entry;
  const service = id as ServiceId;
  const main = { name, baseUrl: address + chat, ...(keyPrefix && { keyPrefix }), service, isMain: true };
  const others = sites.map((site) => ({ ...site, service, isMain: false }));
  return keyPrefix || others.length > 0 ? [main, ...others] : [];
});

/** Several keys, as relays list them. A field for one line joins the lines that are pasted into it. */
const SEVERAL_KEYS = /^\S{12,}[,，;；、|\s]+\S{12}|^sk-\S{12,}sk-\S{12}/;

/** Where the service whose usual address was asked gives out its keys. */
function keySource(service: ServiceId | null, address: string): { hint?: string } {
  const { keyUrl = '', address: usual = '' } = service ? SERVICES[service] : {};
  return keyUrl && address.startsWith(usual) ? { hint: `可以在这里新建一个，再完整地复制过来：${keyUrl}` } : {};
}

/**
 * What the user can do about a refused key, or an account that seems empty, if the key itself tells: it may be several
 * keys, or belong to another address. It's `advice` on the `field` to change if that is certain, else a `hint`.
 */
export function adviseOnSite(
  code: string,
  { address, key }: Credentials,
): { advice?: string; field?: Gap; hint?: string } {
  if (code === 'APP_KEY_INVALID' && SEVERAL_KEYS.test(key))
    return { advice: '这里填了好几个 Key，一个就够了。请留下一个，把别的删掉。', field: 'key' };
  const isElsewhere = ({ baseUrl }: Site) => !URL.canParse(address) || new URL(baseUrl).host !== new URL(address).host;
  const asked = serviceAt(address);
  const membership = asked && SERVICES[asked].membership;
  if (membership && code === 'MINIMAX_QUOTA_EXHAUSTED')
    return { hint: `${membership} 会员不包含 API 的费用，要在服务商的网站上另外充值。` };
  // Relays of one's own may pass on any service's keys.
  const owner = SITES.find(
    ({ keyPrefix, isMain }) => keyPrefix && key.startsWith(keyPrefix) && (asked !== null || !isMain),
  );
  if (owner) {
    if (code !== 'APP_KEY_INVALID') return {};
    if (!isElsewhere(owner)) return owner.isMain ? keySource(asked, address) : {};
    const whose = owner.isMain ? owner.name : `${SERVICES[owner.service].name} ${owner.name}`;
    return { advice: `这是 ${whose} 的 Key，要用它自己的接口地址：${owner.baseUrl}`, field: 'baseUrl' };
  }
  const others = SITES.filter((site) => {
    if (site.service !== asked || site.keyPrefix) return false;
    if (code === 'APP_KEY_INVALID') return isElsewhere(site);
    return code === 'MINIMAX_QUOTA_EXHAUSTED' && site.seemsUnpaid && !address.startsWith(site.baseUrl);
  }).map(({ name, baseUrl }) => `\n· ${name}：${baseUrl}`);
  const source = code === 'APP_KEY_INVALID' ? keySource(asked, address) : {};
  if (others.length === 0) return source;
  const hint = `这个 Key 也可能是这家服务另一个站点或套餐的。那样的话，把接口地址换成：${others.join('')}`;
  return { hint: source.hint ? `${source.hint}\n\n${hint}` : hint };
}
