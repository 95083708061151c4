/** The fields of a provider's detail, and how notices about a provider lead to them. */
import type { Gap, ProviderRef } from '../../base/gap.ts';
import { activeTtsProvider } from '../../providers/speech/output-settings.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { openOverlay } from '../../state/view.ts';
import type { PlaybackSetting } from '../../ui/error-alert.ts';
import { switchSettingsTab } from '../frame/tabs.ts';
import { findProvider, kindRow, type ModelKind } from './kinds.ts';
import { openProviderDetail, setModelSectionView } from './navigation.ts';
import type { ProviderMember } from './providers.ts';
import { openModelAddPage } from './wizard/draft.ts';
import { leaveWizard } from './wizard/index.ts';

interface DetailField {
  /** The field's selector within the detail. */
  control: string;
  /** The provider's member that the field shows. */
  member: ProviderMember;
  /** The template whose providers have this field; by default all have it. */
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

/**
 * Leads from a notice that a provider can't answer to the field that the user has to fill or to change. Works from
 * every screen. If there is no provider yet, the wizard opens.
 */
export function openMissingField({ kind, id }: ProviderRef, refused: Gap = 'key') {
  openModelsTab(() => {
    const provider = findProvider(kind, id);
    if (provider) openField(kind, provider, refused);
    else openModelAddPage(kind);
  });
}

function openField(kind: ModelKind, provider: ProviderProfile, refused: Gap) {
  openProviderDetail(kind, provider.id);
  const gap = kindRow(kind).gap(provider) ?? refused;
  const field = DETAIL_FIELDS[kind].find(
    ({ member, template }) => member === gap && (!template || template === provider.apiFormat),
  );
  // These two aren't members of the provider, so they have no entry in the table.
  const control = field?.control ?? (kind === 'chat' ? '.cpc-manual-model' : '#mimoTtsCloneSamplePick');
  focusInSight(`.model-detail[data-kind="${kind}"] ${control}`);
}

/** Leads to the choice of the model that looks at pictures. */
export function openVisionChoice() {
  openModelsTab(() => {
    setModelSectionView('prefs');
    focusInSight('#settingVisionModelPair');
  });
}

/** Leads to the language or the volume of her voice, which stand below each speech provider. */
export function openPlaybackSetting(setting: PlaybackSetting) {
  openModelsTab(() => {
    openProviderDetail('tts', activeTtsProvider()?.id ?? '');
    focusInSight(setting === 'ttsLang' ? '[name="ttsLang"]:checked' : '#settingTtsVolume');
  });
}

/** Leads to a place on the models page. The user may be filling in the wizard, which they wouldn't want to lose. */
function openModelsTab(openPlace: () => void) {
  leaveWizard(() => {
    openOverlay('settings');
    if (!document.getElementById('tab-model')!.checkVisibility()) switchSettingsTab('tab-model');
    openPlace();
  });
}

/** What is pasted there takes the place of the old text, which may be shown as dots. */
function focusInSight(selector: string) {
  const control = document.querySelector<HTMLElement>(selector)!;
  control.focus({ preventScroll: true });
  if (control instanceof HTMLInputElement) control.select();
  control.scrollIntoView({ block: 'center' });
}
