/**
 * What a provider lacks to answer as it is set up. By it every screen tells who can be used, and
 * the settings choose who takes the place of one that is gone.
 */

/** Named after the field that is empty. */
export type Gap = 'key' | 'baseUrl' | 'model' | 'voice' | 'voiceDesignPrompt' | 'cloneSample';

export interface ProviderRef {
  kind: 'chat' | 'asr' | 'tts' | 'embedding' | 'rerank';
  /** Empty where there is no provider yet. */
  id: string;
}

/** What there is to do about it. */
const REMEDIES: Readonly<Record<Gap, string>> = {
  key: '填 Key',
  baseUrl: '填接口地址',
  model: '填模型名',
  voice: '填音色',
  voiceDesignPrompt: '填音色描述',
  cloneSample: '选参考音频',
};

/** A mark beside the provider. */
export const gapMark = (gap: Gap) => `未${REMEDIES[gap]}`;

/** Heads a notice. */
export const gapNeed = (gap: Gap) => `需要${REMEDIES[gap]}`;

/** On a button that leads to the field. */
export const gapAction = (gap: Gap) => `去${REMEDIES[gap]}`;

/** Services at home need no key. */
export function connectionGap(key: string, baseUrl: string): Gap | null {
  if (!key.trim() && !isLocalAddress(baseUrl.trim())) return 'key';
  return /[^\s/]/.test(baseUrl) ? null : 'baseUrl';
}

/** Who takes the place of one that is gone: the first that lacks nothing, or else the first. */
export function firstReady<Entry>(entries: readonly Entry[], gapOf: (entry: Entry) => Gap | null): Entry | null {
  return entries.find((entry) => !gapOf(entry)) ?? entries[0] ?? null;
}

/** A service on this machine or in the home network. Such services need no key. */
export function isLocalAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const host = new URL(address).hostname.replace(/^\[|\]$/g, '').replace(/\.$/, '');
  if (/^(.+\.)?(localhost|local|lan)$/.test(host)) return true;
  if (host.includes(':')) return host === '::1' || /^f[cd]|^fe[89ab]/.test(host);
  return /^(127|10)\.\d+\.\d+\.\d+$|^(192\.168|169\.254|172\.(1[6-9]|2\d|3[01]))\.\d+\.\d+$/.test(host);
}
