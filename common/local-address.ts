/** IPv4 addresses of this computer and of private networks, also of those that programs such as Tailscale build. */
const PRIVATE_IP =
  /^(127|10|0)\.\d+\.\d+\.\d+$|^(192\.168|169\.254|172\.(1[6-9]|2\d|3[01])|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7]))\.\d+\.\d+$/;

/** Whether a URL leads to this computer or into the local network. */
export function isLocalAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const host = new URL(address).hostname.replace(/^\[|\]$/g, '').replace(/\.$/, '');
  // On the web, nobody writes an IPv4 address within an IPv6 one.
  if (host.includes(':')) return /^(::1?$|::ffff:|f[cd]|fe[89ab])/.test(host);
  // On the internet, no name does without a dot. Containers know their computer as "host.docker.internal".
  return /^[^.]+$|\.(localhost|local|lan|home|internal|home\.arpa)$/.test(host) || PRIVATE_IP.test(host);
}
