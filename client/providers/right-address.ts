/** Finds a service's interface where users have entered another of its addresses, such as the page with their keys. */
import { domainOf, serviceAt, SERVICES } from '../../common/services.ts';
import { withoutEnd } from '../base/text.ts';

/** Where services take chat requests, and the page of their website with the keys. */
const INTERFACES: readonly { baseUrl: string; keyUrl?: string }[] = Object.values(SERVICES).flatMap(
  ({ address, chat, keyUrl, sites = [] }) => (chat ? [{ baseUrl: address + chat, keyUrl }, ...sites] : []),
);

const hostOf = (url: string) => new URL(url).host;
const pathOf = (url: string) => withoutEnd(new URL(url).pathname, /\//);

/** How the hosts of a service's websites differ from its domain. */
const WEBSITE = /^(api-docs|chat|cloud|console|docs|platform|www)\./;

const interfaceAt = (host: string) =>
  INTERFACES.find(({ baseUrl }) => hostOf(baseUrl) === host)?.baseUrl ?? interfaceOfCustomer(host);

function interfaceOfCustomer(host: string): string | undefined {
  const service = serviceAt(`https://${host}`);
  if (!service || !SERVICES[service].hasOwnHosts) return undefined;
  return `https://${host}${SERVICES[service].chat}`;
}

/** The interface of the service whose website is at a host. Some have both at the same one, which is none of these. */
function interfaceOfWebsite(host: string): string | undefined {
  if (interfaceAt(host)) return undefined;
  const domain = host.replace(WEBSITE, '');
  return INTERFACES.find(
    ({ baseUrl, keyUrl }) => domainOf(baseUrl).replace(/^open\./, '') === domain || (keyUrl && hostOf(keyUrl) === host),
  )?.baseUrl;
}

/** Pages on which users of services and relays manage their account, at the interface's own host. */
const ACCOUNT_PAGE =
  /^(?!.*\/v\d)(\/(console|dashboard|login|panel|settings|user-?center|workspaces)(\/|$)|.*\/(tokens?|keys|api[-_]?keys?)$)/i;

/** A path that many services have, and those of other formats in the documentation of Google and DashScope. */
const VERSION_ALONE = /^(\/api)?\/v\d+(beta)?(\/models\/.*)?$/i;

/**
 * The base URL of the interface that is meant by an address, as far as that is certain: the address itself, unless it is a
 * page of a website, or its path is one that the service doesn't have.
 */
export function rightAddress(address: string): string {
  if (!/^https?:/i.test(address) || !URL.canParse(address)) return address;
  const { host, origin } = new URL(address);
  const path = pathOf(address);
  const ofWebsite = interfaceOfWebsite(host);
  if (ofWebsite) return ofWebsite;
  const known = interfaceAt(host);
  if (ACCOUNT_PAGE.test(path)) return known ?? `${origin}/v1`;
  // Ollama's own format is at the same host as OpenAI's. And who is told to add the version may have it already.
  if (!known) return address.replace(/\/api\/(chat|generate|tags)$/i, '/v1').replace(/(\/v\d+)\1$/i, '$1');
  const isUnfinished = pathOf(known).startsWith(`${path}/`);
  if (isUnfinished || (VERSION_ALONE.test(path) && !/^\/v\d+$/.test(pathOf(known)))) return known;
  // Some programs want "/v1" after every address.
  return address.replace(/(\/v\d+)\/v\d+$/i, '$1');
}

/** What the user reads of an address at which a known service has only its website; else empty. */
export function websiteNotice(address: string): string {
  const baseUrl = interfaceOfWebsite(hostOf(address));
  return baseUrl ? `这是网站上的页面，不是接口地址。请把接口地址改成：${baseUrl}` : '';
}

/** What to do when there is no interface at an address. */
export function adviseOnAddress(baseUrl: string): string {
  const right = rightAddress(baseUrl);
  if (right !== baseUrl) return `请把接口地址改成：${right}`;
  if (pathOf(baseUrl) || interfaceAt(hostOf(baseUrl))) return '请检查接口地址，要和服务商文档里写的一样。';
  return `接口地址的末尾多半少了 /v1，请改成：${baseUrl}/v1`;
}
