/** What a provider's configuration lacks. Screens mark providers by it, and fallbacks choose one that lacks nothing. */

/** The name of the empty field. */
export type Gap = 'key' | 'baseUrl' | 'model' | 'voice' | 'voiceDesignPrompt' | 'cloneSample';

export interface ProviderRef {
  kind: 'chat' | 'asr' | 'tts' | 'embedding' | 'rerank';
  /** The provider's id; empty where there is no provider yet. */
  id: string;
}

/** What the user has to do about each gap. */
const REMEDIES: Readonly<Record<Gap, string>> = {
  key: '填 Key',
  baseUrl: '填接口地址',
  model: '填模型名',
  voice: '填音色',
  voiceDesignPrompt: '填音色描述',
  cloneSample: '选参考音频',
};

/** The badge beside an incomplete provider. */
export const gapMark = (gap: Gap) => `未${REMEDIES[gap]}`;

/** The title of an alert about a gap. */
export const gapNeed = (gap: Gap) => `需要${REMEDIES[gap]}`;

/** The label of a button that opens the field, or the wizard where there is no provider yet. */
export const gapAction = (gap: Gap, provider?: ProviderRef) => (provider?.id === '' ? '去添加' : `去${REMEDIES[gap]}`);

/** What the connection to a provider lacks. Providers in the local network need no key. */
export function connectionGap(key: string, baseUrl: string): Gap | null {
  if (!key.trim() && !isLocalAddress(baseUrl.trim())) return 'key';
  return /[^\s/]/.test(baseUrl) ? null : 'baseUrl';
}

/** The replacement for a deleted entry: the first that lacks nothing, or else the first. */
export function firstReady<Entry>(entries: readonly Entry[], gapOf: (entry: Entry) => Gap | null): Entry | null {
  return entries.find((entry) => !gapOf(entry)) ?? entries[0] ?? null;
}

/** IPv4 addresses of this computer and of private networks, also of those that programs such as Tailscale build. */
const PRIVATE_IP =
  /^(127|10|0)\.\d+\.\d+\.\d+$|^(192\.168|169\.254|172\.(1[6-9]|2\d|3[01])|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7]))\.\d+\.\d+$/;

/** Whether an address is this computer's or in the local network. */
export function isLocalAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const host = new URL(address).hostname.replace(/^\[|\]$/g, '').replace(/\.$/, '');
  if (host.includes(':')) return host === '::1' || /^f[cd]|^fe[89ab]/.test(host);
  // On the internet, no name does without a dot. Containers know their computer as "host.docker.internal".
  return /^[^.]+$|\.(localhost|local|lan|internal)$/.test(host) || PRIVATE_IP.test(host);
}
