/**
 * The provider that the user is about to add: what they enter, its wire format, and how it is saved. There is one
 * draft at a time, and it lives as long as its form is shown. Answers of the service that come later are ignored.
 */
import {
  ASR_TEMPLATES,
  type SpeechTemplate,
  TTS_TEMPLATES,
  ttsTemplateOf,
} from '../../../../common/service-settings.ts';
import { isServiceKey, serviceAt, type ServiceId } from '../../../../common/services.ts';
import { ClientApiError } from '../../../base/errors/client-api-error.ts';
import type { Credentials } from '../../../base/errors/key-sites.ts';
import { pause } from '../../../base/pause.ts';
import { port } from '../../../base/port.ts';
import { unsavedKey } from '../../../platform/log-forwarding/text.ts';
import { detectChatService, type ProtocolVerdict } from '../../../providers/models/detect-protocol.ts';
import { fetchOfferedModels, modelsNamed, type OfferedModel } from '../../../providers/models/model-list.ts';
import { chatModelKey } from '../../../providers/models/pairs.ts';
import { CHAT_API_FORMATS, DEFAULT_CHAT_FORMAT, isChatFormat } from '../../../state/config/formats.ts';
import { isWebAddress, tidyAddress, tidyKey } from '../../pasted.ts';
import { changeSettings } from '../../save.ts';
import { applyModelBinding, currentGap, modelCurrentProvider } from '../bindings.ts';
import { kindRow, type ModelKind, modelProviderList, type ServicePreset, templateOf } from '../kinds.ts';
import { modelsPage, openProviderDetail, setModelSectionView } from '../navigation.ts';
import { addProvider, offeredModelFor } from '../providers.ts';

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

const addressOf = ({ url, kind }: Draft) => tidyAddress(url, kind);

const keyOf = ({ key }: Draft) => tidyKey(key);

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
function chooseOfferedModel(draft: Draft) {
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

function protocolOf(draft: Draft): string {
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
function formatOf(draft: Draft): string {
  return draft.known.get(addressOf(draft))?.format ?? verdictOf(draft)?.id ?? draft.service?.protocol ?? '';
}

const verdictOf = (draft: Draft) =>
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

const REASONS = {
  auth: '（地址连通但 Key 被拒，保存后请检查 Key）',
  empty: '（地址连通但没返回模型列表，可能是 Key 权限或地址不全）',
  rejected: '（端点连通但请求被拒，请核对地址）',
};

export function protocolStatus(draft: Draft): string {
  const address = addressOf(draft);
  const verdict = verdictOf(draft);
  if (verdict === undefined && !draft.known.has(address)) {
    return address && draft.detection?.address === address ? '正在识别…' : '填写接口地址后自动识别';
  }
  const format = formatOf(draft);
  if (!isChatFormat(format)) return '未能识别，将按「OpenAI 兼容」保存';
  return `识别为「${CHAT_API_FORMATS[format].label}」${doubtAbout(draft)}`;
}

/** Whether the service has refused the key that is in the form. */
export const isKeyRefused = (draft: Draft): boolean =>
  Boolean(draft.detection?.key) && draft.detection?.key === keyOf(draft) && verdictOf(draft)?.reason === 'auth';

/** What the user has to look at again, as far as the service's answer shows; else empty. */
export function doubtAbout(draft: Draft): string {
  const reason = programGap(draft) ? undefined : verdictOf(draft)?.reason;
  // Without a key, there was nothing to refuse.
  return reason && (reason !== 'auth' || draft.detection?.key) ? REASONS[reason] : '';
}

/**
 * What the user has to do before a program on their own computer offers any models. Empty if it does, and for all other
 * services.
 */
export function programGap(draft: Draft): string {
  const program = draft.service?.program;
  const verdict = verdictOf(draft);
  if (!program || verdict === undefined || candidatesOf(draft).length > 0) return '';
  return verdict
    ? `${program} 里还没有模型，请先在它那里下载一个，再点「获取模型」。`
    : `${program} 没有回应，请先启动它，再点「获取模型」。`;
}

/** How long to wait for the list of models, and for the wire format, which can't be changed later. */
const LIST_TIMEOUT_MS = 2_000;
const FORMAT_TIMEOUT_MS = 20_000;

function detectWithin(draft: Draft, timeoutMs: number): Promise<void> {
  // Meanwhile the user may have started the program, or downloaded a model.
  if (programGap(draft)) delete draft.detection;
  return Promise.race([runModelAddDetect(draft), pause(timeoutMs)]);
}

export const modelAddSupportsFetch = ({ kind, service }: Draft) =>
  !service?.fixed && ['chat', 'embedding', 'rerank'].includes(kind);

/** Fetches the models. Returns their number, or 0 if the user has left the draft or changed the address. */
export async function fetchModelAddModels(draft: Draft): Promise<number> {
  if (draft.isFetching) return 0;
  let address = addressOf(draft);
  const isCurrent = () => currentDraft() === draft && addressOf(draft) === address;
  changeDraft({ isFetching: true });
  try {
    if (!address) throw new ClientApiError('APP_BAD_URL', '请先填写接口地址');
    await detectWithin(draft, FORMAT_TIMEOUT_MS);
    address = verdictOf(draft)?.baseUrl ?? address;
    if (programGap(draft)) throw new ClientApiError('REQUEST_FAILED', programGap(draft));
    const format = draft.kind === 'chat' ? protocolOf(draft) : DEFAULT_CHAT_FORMAT;
    const models = await fetchOfferedModels(address, keyOf(draft), format);
    if (!isCurrent()) return 0;
    draft.known.set(address, { format, models });
    chooseOfferedModel(draft);
    return models.length;
  } catch (error) {
    if (!isCurrent()) return 0;
    throw error;
  } finally {
    if (currentDraft() === draft) changeDraft({ isFetching: false });
  }
}

interface DraftGap {
  field: DraftText;
  text: string;
}

/** The first field that the user has to fill or to correct before the provider can be added. */
export function findGap(draft: Draft): DraftGap | null {
  // With a right key, the service would tell its models.
  const gap = findEntryGap(draft) ?? findKeyGap(draft);
  if (gap || draft.model.trim()) return gap;
  return { field: 'model', text: programGap(draft) || `请填写模型名${doubtAbout(draft)}` };
}

/** What is wrong with the key, in short: below its field stands what to do. */
function findKeyGap(draft: Draft): DraftGap | null {
  const wayOut = draft.model.trim() && '。想先这样保存，就再点一次';
  if (lacksKey(draft)) return { field: 'key', text: `还没有填 Key${wayOut}` };
  if (!isKeyRefused(draft)) return null;
  return { field: 'key', text: `服务商不认这个 Key${wayOut}` };
}

/** Whether the provider couldn't be asked for want of a key. */
export function lacksKey(draft: Draft): boolean {
  const { kind, name, model } = draft;
  const provider = { id: '', name, model, apiFormat: protocolOf(draft), baseUrl: addressOf(draft) };
  return !keyOf(draft) && kindRow(kind).gap(provider) === 'key';
}

/** Whether the user saves a key of which they were told that it won't do. Some services refuse their list to good ones. */
const insistsOnKey = (draft: Draft) => draft.doubtedKey === keyOf(draft) && draft.model.trim() !== '';

/** The first gap in what only the user can know. */
function findEntryGap(draft: Draft): DraftGap | null {
  const address = addressOf(draft);
  if (!draft.name.trim()) return { field: 'name', text: '请填写名称' };
  if (!draft.service?.fixed) {
    if (!address) return { field: 'url', text: '请填写接口地址' };
    if (!isWebAddress(address)) return { field: 'url', text: '接口地址不完整，应类似 https://api.example.com/v1' };
  }
  return null;
}

/** Whether the provider will be in use anyway: there is no other, and its kind can't do without. */
export const isOnlyChoice = ({ kind }: Draft) => !kindRow(kind).noneLabel && modelProviderList(kind).length === 0;

export const isToBeUsed = (draft: Draft) => draft.setDefault || isOnlyChoice(draft);

/**
 * Adds the provider, and returns whether that was done. First, the wire format must be detected, since it can't be
 * changed later. A model may come with that, too. A second press adds no second provider: by then the draft is gone.
 */
export async function createModelFromAdd(draft: Draft): Promise<boolean> {
  if (findEntryGap(draft)) return false;
  changeDraft({ isSaving: true });
  // If the format is certain, only the list of models is still missing.
  await detectWithin(draft, draft.known.has(addressOf(draft)) ? LIST_TIMEOUT_MS : FORMAT_TIMEOUT_MS);
  if (currentDraft() !== draft) return false;
  chooseOfferedModel(draft);
  const gap = findGap(draft);
  if (gap && !(gap.field === 'key' && insistsOnKey(draft))) {
    changeDraft({ isSaving: false, ...(gap.field === 'key' && { doubtedKey: keyOf(draft) }) });
    return false;
  }
  const { kind, name } = draft;
  const model = draft.model.trim();
  const current = modelCurrentProvider(kind);
  const isWorse = lacksKey(draft) && current !== null && !currentGap(current);
  const isUsed = isToBeUsed(draft) && !isWorse;
  const id = changeSettings(() => {
    const newId = addProvider(kind, protocolOf(draft), {
      name,
      baseUrl: addressOf(draft),
      apiKey: keyOf(draft),
      model,
      models: candidatesOf(draft),
    });
    if (isUsed) applyModelBinding(kind, kind === 'chat' ? chatModelKey({ providerId: newId, model }) : newId);
    return newId;
  });
  openProviderDetail(kind, id);
  return true;
}
