/**
 * The provider that the user is about to add: what they enter, and its wire format. There is one draft at a time, and it
 * lives as long as its form is shown. Answers of the service that come later are ignored.
 */
import {
  ASR_TEMPLATES,
  type SpeechTemplate,
  TTS_TEMPLATES,
  ttsTemplateOf,
} from '../../../../common/service-settings.ts';
import { isServiceKey, serviceAt, type ServiceId } from '../../../../common/services.ts';
import type { Credentials } from '../../../base/errors/key-sites.ts';
import { port } from '../../../base/port.ts';
import { unsavedKey } from '../../../platform/log-forwarding/text.ts';
import { detectChatService, type ProtocolVerdict } from '../../../providers/models/detect-protocol.ts';
import { modelsNamed, type OfferedModel } from '../../../providers/models/model-list.ts';
import { DEFAULT_CHAT_FORMAT } from '../../../state/config/formats.ts';
import { isWebAddress, tidyAddress, tidyKey } from '../../pasted.ts';
import { kindRow, type ModelKind, type ServicePreset, templateOf } from '../kinds.ts';
import { modelsPage, setModelSectionView } from '../navigation.ts';
import { offeredModelFor } from '../providers.ts';

export type DraftText = 'name' | 'url' | 'key' | 'model';

/** A request that detects the wire format of a service. */
interface Detection {
  address: string;
  key: string;
  /** What the service's answer says about its format. Null if the answer gave no hint; missing until it has come. */
  verdict?: ProtocolVerdict | null;
  done: Promise<void>;
}

export interface Draft extends Record<DraftText, string> {
  /** 1: its kind, 2: its service, 3: how to connect to it. */
  step: 1 | 2 | 3;
  kind: ModelKind;
  /** The chosen service. Null for a custom address; missing until the user has chosen. */
  service?: ServicePreset | null | undefined;
  /** Whether the user has typed the model's name, which then stays whatever the service offers. */
  isModelTyped: boolean;
  /** The preset's model that the service turned out to lack, so that another is in its place. */
  lackedModel: string;
  setDefault: boolean;
  /** Whether the user has finished typing the address. */
  isAddressComplete: boolean;
  /** What is certain of the service at an address: its wire format and its models. */
  known: Map<string, { format: string; models: readonly OfferedModel[] }>;
  detection?: Detection | undefined;
  /** The key, perhaps an empty one, of which the user was told that it won't do. */
  doubtedKey?: string | undefined;
  isFetching: boolean;
  isSaving: boolean;
}

let latest: Draft | null = null;
let returnView = modelsPage.view;
unsavedKey.provide(() => latest?.key.trim() ?? '');

export const draftChanged = port<[]>('[Settings] 添加模型页更新时出错:');

/**
 * The draft; null if the user has left the wizard. After a request, compare it with the earlier one: there may be
 * another draft by then.
 */
export const currentDraft = () => (modelsPage.view === 'add' ? latest : null);

/** Whether the user has entered something that the service's own data don't have. */
export function isDraftWritten(): boolean {
  const draft = currentDraft();
  const texts = ['name', 'url', 'key'] as const;
  const given: Partial<Draft> = { name: draft?.service?.name ?? '', url: draft?.service?.url ?? '' };
  return draft !== null && texts.some((text) => draft[text].trim() !== '' && draft[text] !== given[text]);
}

export function openModelAddPage(kind?: ModelKind) {
  if (modelsPage.view !== 'add') returnView = modelsPage.view;
  latest = {
    step: kind ? 2 : 1,
    kind: kind ?? 'chat',
    name: '',
    url: '',
    key: '',
    model: '',
    isModelTyped: false,
    lackedModel: '',
    setDefault: true,
    isAddressComplete: true,
    known: new Map(),
    isFetching: false,
    isSaving: false,
  };
  setModelSectionView('add');
}

export const closeModelAddPage = () => setModelSectionView(returnView);

/** Forgets the draft. Needed when the form is hidden without leaving its view of the models page. */
export function dropDraft() {
  latest = null;
}

export function changeDraft(change: Partial<Draft>) {
  const draft = currentDraft();
  if (!draft) return;
  Object.assign(draft, change);
  draftChanged.call();
}

export function chooseKind(kind: ModelKind) {
  // Each kind has its own services.
  changeDraft({ step: 2, ...(kind !== currentDraft()?.kind && { kind, service: undefined }) });
}

/** Takes one of the known services or, without an id, a custom address. */
export function chooseService(id = '') {
  const draft = currentDraft();
  if (!draft) return;
  const service = kindRow(draft.kind).services.find((preset) => preset.id === id) ?? null;
  if (id && !service) return;
  // The user only went back to look, so their entries stay.
  if (service === draft.service) return changeDraft({ step: 3 });
  const { name = '', url = '', model = '', models = [], protocol = '' } = service ?? {};
  changeDraft({
    step: 3,
    service,
    name,
    url,
    model,
    isModelTyped: false,
    lackedModel: '',
    // The key of one vendor must not go to another.
    key: '',
    isAddressComplete: true,
    known: new Map(service && [[url, { format: protocol, models: modelsNamed(models) }]]),
    detection: undefined,
    doubtedKey: undefined,
  });
}

export function stepBack() {
  const { step, isSaving } = currentDraft() ?? {};
  // While the provider is being saved, the draft can't change.
  if (isSaving) return;
  if (step === 1) closeModelAddPage();
  else if (step) changeDraft({ step: step === 3 ? 2 : 1 });
}

export const addressOf = ({ url, kind }: Draft) => tidyAddress(url, kind);

export const keyOf = ({ key }: Draft) => tidyKey(key);

export const credentialsOf = (draft: Draft): Credentials => ({ address: addressOf(draft), key: keyOf(draft) });

/** The known service that gets the key; null for any other. */
export const serviceOf = ({ url, service }: Draft): ServiceId | null =>
  serviceAt(service?.fixed ? TTS_TEMPLATES[ttsTemplateOf(service.protocol)].url : url);

/** The models to choose from. The vendor's models also stay when its address is replaced by a relay's. */
export const candidatesOf = (draft: Draft): readonly string[] =>
  draft.known.get(addressOf(draft))?.models.map(({ name }) => name) ?? draft.service?.models ?? [];

export const chooseModel = (model: string) => changeDraft({ model, isModelTyped: false, lackedModel: '' });

/**
 * Chooses one of the service's models, as soon as they are known, unless the user has typed a name or the service has the
 * chosen one. Nobody has to know what the models at an address of their own are called.
 */
export function chooseOfferedModel(draft: Draft) {
  const { kind, isModelTyped, service } = draft;
  const offered = draft.known.get(addressOf(draft))?.models;
  if (!offered || isModelTyped) return;
  const model = draft.model.trim();
  const { model: example } = service ?? kindRow(kind).services[0]!;
  const next = offeredModelFor(kind, model, offered, example);
  if (next !== model) Object.assign(draft, { model: next, lackedModel: model });
}

// The wire format follows from the address. For chat providers, the service is asked.

const TYPING_PAUSE_MS = 420;

/**
 * The template of the speech service at an address. A relay with a maker's name in its address has none: some templates
 * have a fixed address, which would get the relay's key.
 */
const templateAt = (templates: Readonly<Record<string, SpeechTemplate>>, address: string) =>
  Object.keys(templates).find((id) => serviceAt(templates[id]!.url) === serviceAt(address));

export function protocolOf(draft: Draft): string {
  const { kind, service } = draft;
  if (service?.fixed) return service.protocol;
  if (kind === 'chat') return formatOf(draft) || DEFAULT_CHAT_FORMAT;
  if (kind === 'tts') return templateAt(TTS_TEMPLATES, addressOf(draft)) ?? 'openai-tts';
  if (kind === 'asr') return templateAt(ASR_TEMPLATES, addressOf(draft)) ?? 'mimo';
  return kindRow(kind).templates[0]!.id;
}

/**
 * The wire format. One that is known for the address comes before the last detection, since a refused key says nothing
 * about the format.
 */
export function formatOf(draft: Draft): string {
  return draft.known.get(addressOf(draft))?.format ?? verdictOf(draft)?.id ?? draft.service?.protocol ?? '';
}

export const verdictOf = (draft: Draft) =>
  draft.detection?.address === addressOf(draft) ? draft.detection.verdict : undefined;

let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Takes what was typed, and detects the wire format when the typing pauses. There is no detection while the address is
 * being typed: a half-typed URL may be another host, which would get the key.
 */
export function modelAddInput(field: DraftText, text: string, isPasted = false) {
  changeDraft({
    [field]: text,
    ...(field === 'url' && { isAddressComplete: isPasted }),
    ...(field === 'model' && { isModelTyped: text.trim() !== '', lackedModel: '' }),
  });
  if (field !== 'url' && field !== 'key') return;
  clearTimeout(timer);
  timer = setTimeout(() => {
    const draft = currentDraft();
    if (draft?.isAddressComplete) void runModelAddDetect(draft);
  }, TYPING_PAUSE_MS);
}

/** What stands in another's field, where that is certain. */
function misplaced({ name, url, key, service }: Draft): Partial<Draft> {
  if (!key && isServiceKey(name.trim())) return { key: name, name: service?.name ?? '' };
  return isWebAddress(key.trim()) && isServiceKey(tidyKey(url)) ? { url: key, key: url } : {};
}

/**
 * Call this when the user has finished typing the address. The field then shows the URL that was made of it, and what was
 * entered in a wrong field is in its own.
 */
export function settleAddress(draft: Draft) {
  changeDraft(misplaced(draft));
  const address = addressOf(draft);
  changeDraft({
    isAddressComplete: true,
    ...(isWebAddress(address) && { url: address, model: modelAt(address, draft) }),
  });
  void runModelAddDetect(draft);
}

/** The draft's model, or where it came with a service that has no list of models, the one that fits the address. */
function modelAt(baseUrl: string, draft: Draft): string {
  const { kind, model, isModelTyped } = draft;
  if (!model || isModelTyped || modelAddSupportsFetch(draft)) return model;
  return templateOf(kind, { apiFormat: protocolOf(draft), baseUrl })?.model || model;
}

/** Detects the wire format. Resolves when the service has answered for the current address and key. */
export function runModelAddDetect(draft: Draft): Promise<void> {
  clearTimeout(timer);
  let address = addressOf(draft);
  const key = keyOf(draft);
  if (draft.kind !== 'chat' || !isWebAddress(address)) return Promise.resolve();
  const last = draft.detection;
  // A detection without a result is repeated, unless the format is known by now.
  const isSettled = last?.verdict !== null || formatOf(draft) !== '';
  if (last?.address === address && last.key === key && isSettled) return last.done;

  // The result for the last key holds until the answer comes.
  const detection: Detection = { address, key, verdict: verdictOf(draft) ?? undefined, done: Promise.resolve() };
  draft.detection = detection;
  draftChanged.call();
  detection.done = detectChatService(address, key).then((verdict) => {
    if (draft.detection !== detection) return;
    detection.verdict = verdict;
    if (verdict?.baseUrl && addressOf(draft) === address) address = detection.address = draft.url = verdict.baseUrl;
    if (verdict?.models) {
      draft.known.set(address, { format: verdict.id, models: modelsNamed(verdict.models) });
      chooseOfferedModel(draft);
    }
    draftChanged.call();
  });
  return detection.done;
}

export const modelAddSupportsFetch = ({ kind, service }: Draft) =>
  !service?.fixed && ['chat', 'embedding', 'rerank'].includes(kind);
