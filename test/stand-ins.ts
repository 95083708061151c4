import http from 'node:http';
import https from 'node:https';
import { ADDRESSES } from '../common/services.ts';

/**
 * Redirects requests for providers to the URLs in `overrides`, by the name under which the product knows them, or by
 * their address. Throws on an unknown name: a typo would send the requests to the real provider.
 */
export function standIns(overrides: Record<string, string>): (url: URL) => URL {
  const known = new Map<string, string>(Object.entries(ADDRESSES));
  const pairs = Object.entries(overrides).map(([name, base]) => {
    const address = known.get(name) ?? (URL.canParse(name) && name);
    if (!address) throw new Error(`no provider is called ${name}, only ${[...known.keys()].join(', ')}`);
    return { from: `${address}/`, to: base.replace(/\/*$/, '/') };
  });
  return (url) => {
    const pair = pairs.find(({ from }) => url.href.startsWith(from));
    return pair ? new URL(pair.to + url.href.slice(pair.from.length)) : url;
  };
}

// When this file is preloaded into a server's process, the unchanged server meets fake providers.
if (process.env.OSTREL_ADDRESSES) {
  const standIn = standIns(JSON.parse(process.env.OSTREL_ADDRESSES));
  const plain = http.request;
  for (const protocol of [http, https]) {
    const send = protocol.request;
    Object.assign(protocol, {
      request(url: URL, options: https.RequestOptions) {
        const target = url instanceof URL ? standIn(url) : url;
        return target === url ? send(url, options) : plain(target, { ...options, agent: false });
      },
    });
  }
}
