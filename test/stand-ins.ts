import http from 'node:http';
import https from 'node:https';
import { ADDRESSES } from '../common/services.ts';

/**
 * Redirects requests for providers that the product knows by name to the URLs in `overrides`.
 * Throws on an unknown name: a typo would send the requests to the real provider.
 */
export function standIns(overrides: Record<string, string>): (url: URL) => URL {
  const known = new Map<string, string>(Object.entries(ADDRESSES));
  const pairs = Object.entries(overrides).map(([name, base]) => {
    const address = known.get(name);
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
  const send = https.request;
  Object.assign(https, {
    request(url: URL, options: https.RequestOptions) {
      const target = standIn(url);
      return target.protocol === 'http:' ? http.request(target, { ...options, agent: false }) : send(target, options);
    },
  });
}
