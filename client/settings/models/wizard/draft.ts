/** The provider that the user is about to add. There is one draft at a time, and it lives as long as its form is shown. */
import { port } from '../../../base/port.ts';
import { unsavedKey } from '../../../platform/log-forwarding/text.ts';
import type { ProtocolVerdict } from '../../../providers/models/detect-protocol.ts';
import { tidyAddress, tidyKey } from '../address.ts';
import { kindRow, type ModelKind, type ServicePreset } from '../kinds.ts';
import { modelsPage, setModelSectionView } from '../page.ts';

export type DraftText = 'name' | 'url' | 'key' | 'model';

/** A request that detects the wire format of a service. */
export interface Detection {
  address: string;
  key: string;
  /** Null if the service gave no hint; missing until it has answered. */
  verdict?: ProtocolVerdict | null;
  done: Promise<void>;
}

export interface Draft extends Record<DraftText, string> {
  /** 1: its kind, 2: its service, 3: how to connect to it. */
  step: 1 | 2 | 3;
  kind: ModelKind;
  /** Null for a custom address; missing until the user has chosen. */
  service?: ServicePreset | null | undefined;
  setDefault: boolean;
  /** False while the user is typing the address. */
  isAddressComplete: boolean;
  /** By address: the wire format, where it is certain, and the models of the service. */
  known: Map<string, { format: string; models: readonly string[] }>;
  detection?: Detection;
  isFetching: boolean;
  isSaving: boolean;
}

let latest: Draft | null = null;
let returnView = modelsPage.view;
unsavedKey.provide(() => latest?.key.trim() ?? '');

export const draftChanged = port<[]>('[Settings] 添加模型页更新时出错:');

/** Null if the user has left the wizard. After a request, compare: there may be another draft by then. */
export const currentDraft = () => (modelsPage.view === 'add' ? latest : null);

export function openModelAddPage(kind?: ModelKind) {
  if (modelsPage.view !== 'add') returnView = modelsPage.view;
  latest = {
    step: kind ? 2 : 1,
    kind: kind ?? 'chat',
    name: '',
    url: '',
    key: '',
    model: '',
    setDefault: true,
    isAddressComplete: true,
    known: new Map(),
    isFetching: false,
    isSaving: false,
  };
  setModelSectionView('add');
}

export const closeModelAddPage = () => setModelSectionView(returnView);

/** For when the form is hidden without leaving its view of the models page. */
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
  // Another kind has other services.
  changeDraft({ step: 2, ...(kind !== currentDraft()?.kind && { kind, service: undefined }) });
}

/** Without an id, the user enters a custom address. */
export function chooseService(id = '') {
  const draft = currentDraft();
  if (!draft) return;
  const service = kindRow(draft.kind).services.find((preset) => preset.id === id) ?? null;
  if (id && !service) return;
  // The user only went back to look: keep what they typed.
  if (service === draft.service) return changeDraft({ step: 3 });
  const { name = '', url = '', model = '', models = [], protocol = '' } = service ?? {};
  changeDraft({
    step: 3,
    service,
    name,
    url,
    model,
    // Don't send the key of one vendor to another.
    key: '',
    isAddressComplete: true,
    known: new Map(service && [[url, { format: protocol, models }]]),
    detection: undefined,
  });
}

export function stepBack() {
  const { step, isSaving } = currentDraft() ?? {};
  // What is being saved no longer changes.
  if (isSaving) return;
  if (step === 1) closeModelAddPage();
  else if (step) changeDraft({ step: step === 3 ? 2 : 1 });
}

export const addressOf = ({ url }: Draft) => tidyAddress(url);

export const keyOf = ({ key }: Draft) => tidyKey(key);

/** The models to choose from. Those of the vendor also stay when its address is replaced by a relay's. */
export const candidatesOf = (draft: Draft) => draft.known.get(addressOf(draft))?.models ?? draft.service?.models ?? [];
