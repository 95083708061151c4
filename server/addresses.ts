import { ADDRESSES } from '../common/addresses.ts';

/**
 * Redirects requests for known providers (`ADDRESSES`) to the URLs in `overrides`, so that tests run
 * the unchanged page against fake providers.
 * Throws on an unknown name: a typo would send the requests to the real provider.
 */
export function standIns(overrides: Record<string, string>): (url: URL) => URL {
  const known = new Map<string, string>(Object.entries(ADDRESSES));
  const pairs = Object.entries(overrides).map(([name, base]) => {
    const address = known.get(name);
    if (!address) throw new Error(`OSTREL_ADDRESSES 里的名字 ${name} 不存在，只能是 ${[...known.keys()].join('、')}`);
    if (!URL.canParse(base)) throw new Error(`OSTREL_ADDRESSES 里 ${name} 的地址无效：${base}`);
    return { from: `${address}/`, to: base.replace(/\/*$/, '/') };
  });
  return (url) => {
    const pair = pairs.find(({ from }) => url.href.startsWith(from));
    return pair ? new URL(pair.to + url.href.slice(pair.from.length)) : url;
  };
}
