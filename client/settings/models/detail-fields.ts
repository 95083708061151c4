/** The fields of a provider's detail: which control shows which member, and how an edit changes the provider. */
import { UNNAMED_PROVIDER } from '../../providers/models/pairs.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { getProviderSecret, setProviderSecret } from '../../state/settings/index.ts';
import { isWebAddress, tidyAddress, tidyKey } from './address.ts';
import { findProvider, kindRow, templateOf, type ModelKind } from './kinds.ts';

type Member = 'name' | 'baseUrl' | 'model' | 'voice' | 'voiceDesignPrompt' | 'key';

interface DetailField {
  /** A selector within the detail. */
  control: string;
  member: Member;
  /** The field belongs to providers of this template only. */
  template?: string;
}

const all = (name: string, baseUrl: string, key: string): DetailField[] => [
  { control: name, member: 'name' },
  { control: baseUrl, member: 'baseUrl' },
  { control: key, member: 'key' },
];

export const DETAIL_FIELDS: Readonly<Record<ModelKind, readonly DetailField[]>> = {
  chat: all('.cpc-name', '.cpc-baseurl', '.cpc-key'),
  asr: [
    ...all('#settingAsrProviderName', '#settingAsrBaseUrl', '#settingAsrProviderKey'),
    { control: '#settingDashscopeAsrModel', member: 'model', template: 'aliyun' },
    { control: '#settingMimoAsrModel', member: 'model', template: 'mimo' },
  ],
  tts: [
    ...all('#settingTtsProviderName', '#settingTtsBaseUrl', '#settingTtsProviderKey'),
    { control: '#settingMimoTtsModel', member: 'model', template: 'mimo' },
    { control: '#settingMimoTtsVoice', member: 'voice', template: 'mimo' },
    { control: '#settingMimoVoiceDesignPrompt', member: 'voiceDesignPrompt', template: 'mimo' },
    { control: '#settingOpenaiTtsModel', member: 'model', template: 'openai-tts' },
    { control: '#settingOpenaiTtsVoice', member: 'voice', template: 'openai-tts' },
    { control: '#settingMinimaxModel', member: 'model', template: 'minimax' },
    { control: '#settingMinimaxVoice', member: 'voice', template: 'minimax' },
    { control: '#settingDashscopeTtsModel', member: 'model', template: 'dashscope' },
    { control: '#settingDashscopeTtsVoice', member: 'voice', template: 'dashscope' },
  ],
  embedding: [
    ...all('#settingEmbeddingProviderName', '#settingEmbeddingBaseUrl', '#settingEmbeddingProviderKey'),
    { control: '#settingEmbeddingModel', member: 'model' },
  ],
  rerank: [
    ...all('#settingRerankProviderName', '#settingRerankBaseUrl', '#settingRerankProviderKey'),
    { control: '#settingRerankModel', member: 'model' },
  ],
};

export function memberText(kind: ModelKind, provider: ProviderProfile, member: Member): string {
  if (member === 'key') return getProviderSecret(provider.id);
  return (
    provider[member] || (kindRow(kind).refills && member !== 'baseUrl' ? templateText(kind, provider, member) : '')
  );
}

/** Does nothing if the provider has been deleted meanwhile. */
export function editMember(kind: ModelKind, id: string, member: Member, text: string) {
  const provider = findProvider(kind, id);
  if (!provider) return;
  if (member === 'key') return setProviderSecret(id, tidyKey(text));
  const whenEmpty =
    (kindRow(kind).refills && templateText(kind, provider, member)) || (member === 'name' ? UNNAMED_PROVIDER : '');
  provider[member] = (member === 'baseUrl' ? tidiedAddress(text) : text) || whenEmpty;
}

/** A text that can't be made a URL is kept as it was typed. */
function tidiedAddress(text: string): string {
  const address = tidyAddress(text);
  return isWebAddress(address) ? address : text;
}

function templateText(kind: ModelKind, provider: ProviderProfile, member: Exclude<Member, 'key'>): string {
  const template = templateOf(kind, provider);
  return (member !== 'voiceDesignPrompt' && template?.[member]) || '';
}
