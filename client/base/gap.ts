/** What a provider's configuration lacks. Screens mark providers by it, and fallbacks choose one that lacks nothing. */
import { isLocalAddress } from '../../common/local-address.ts';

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
