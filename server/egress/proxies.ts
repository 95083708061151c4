/** Which proxy a request goes through. Many users need one to reach the web at all. */
import { setTimeout as wait } from 'node:timers/promises';
import { isLocalAddress } from '../../common/local-address.ts';
import { outputOf } from '../programs/system.ts';
import { proxyAddress, proxyInScript, systemProxy } from './system-proxy.mjs';

/** Tells which proxy requests to a URL go through; null when they go straight there. */
type ProxyChoice = (target: URL) => URL | null;

/** The longest name that a host can have. Pages also ask for longer ones, at which some exceptions would take minutes. */
const MAX_HOST = 253;

/** The time for which the system's settings count as known. */
const KNOWN_MS = 3000;
/** The longest time that a request waits for them, when older ones are known. */
const PATIENCE_MS = 500;

/** The longest time that a script which chooses the proxy may take to arrive. */
const SCRIPT_MS = 2000;

/**
 * Follows the user's proxy, which the environment names, or else the system's settings. Those may change at any time: many
 * switch their proxy on when something can't be reached.
 */
export function followUserProxy(env: NodeJS.ProcessEnv, platform: string): (target: URL) => Promise<URL | null> {
  const named = fromVariables(env);
  const system = followSystem(platform, exceptionsIn(env.no_proxy || env.NO_PROXY));
  return async (target) => (isLocalAddress(target.href) ? null : (named ?? (await system()))(target));
}

/** Gives the choice that the system's settings make now, with further exceptions. */
function followSystem(platform: string, isException: (target: URL) => boolean): () => Promise<ProxyChoice> {
  const { command, read } = systemProxy(platform);
  const [program = '', ...args] = command;
  let known: ProxyChoice | undefined;
  let until = 0;
  let reading: Promise<void> | undefined;
  async function readAgain() {
    const settings = read(await outputOf(program, ...args));
    const choose = fromVariables(settings) ?? (await fromScript(settings.script));
    known = (target) => (choose && !isException(target) ? choose(target) : null);
    until = performance.now() + KNOWN_MS;
    reading = undefined;
  }
  return async () => {
    if (performance.now() >= until) reading ??= readAgain();
    await (known ? Promise.race([reading, wait(PATIENCE_MS, undefined, { ref: false })]) : reading);
    return known!;
  };
}

/** The choice that environment variables make; null when they name no proxy. */
export function fromVariables(variables: Record<string, string | undefined>): ProxyChoice | null {
  const read = (name: string) => variables[name] || variables[name.toUpperCase()];
  const all = read('all_proxy');
  const http = proxyAt(read('http_proxy') ?? all);
  const https = proxyAt(read('https_proxy') ?? all);
  if (!http && !https) return null;
  const isException = exceptionsIn(read('no_proxy'));
  return (target) => {
    if (isException(target)) return null;
    return target.protocol === 'https:' ? https : http;
  };
}

/** Tells which URLs a list of exceptions names. */
function exceptionsIn(list = ''): (target: URL) => boolean {
  const matchers = list
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(matcher);
  return (target) => matchers.some((matches) => matches(target));
}

/** The choice of a script for browsers: the first proxy that it names takes everything. */
async function fromScript(address: string): Promise<ProxyChoice | null> {
  if (!URL.canParse(address)) return null;
  const script = await fetch(address, { signal: AbortSignal.timeout(SCRIPT_MS) })
    .then((reply) => reply.text())
    .catch(() => '');
  return fromVariables({ all_proxy: proxyInScript(script) });
}

const proxyAt = (address = ''): URL | null => URL.parse(proxyAddress(address));

/**
 * Tells whether an exception holds for a URL. It may be "intranet", ".example.com", "*.local", "192.168.*" or
 * "<local>".
 */
function matcher(exception: string): (target: URL) => boolean {
  if (exception === '<local>') return ({ hostname }) => !hostname.includes('.');
  const [, name = '', port] = /^(.*?)(?::(\d+))?$/.exec(exception.toLowerCase())!;
  const pattern = name
    .replace(/^\*?\./, '')
    .replace(/[^\w*-]/g, String.raw`\$&`)
    .replaceAll('*', '.*');
  const host = new RegExp(String.raw`^(.+\.)?${pattern}$`);
  return (target) => host.test(target.hostname.slice(-MAX_HOST)) && (!port || port === target.port);
}
