/** What a person has said so far about a service that they are adding. There is one draft, as long as its form is in sight. */
import { port } from '../../../base/port.ts';
import type { ProtocolVerdict } from '../../../chat/models/detect-protocol.ts';
import { unsavedKey } from '../../../platform/log-forwarding/redaction.ts';
import { kindRow, type ModelKind, type ServicePreset } from '../kinds.ts';
import { modelsPage, setModelSectionView } from '../page.ts';
import { tidyAddress, tidyKey } from '../address.ts';

export type DraftText = 'name' | 'url' | 'key' | 'model';

/** What a service was asked, and what came of it. */
export interface Question {
  address: string;
  key: string;
  /** Null when it told nothing. Missing while nobody knows. */
  verdict?: ProtocolVerdict | null;
  answered: Promise<void>;
}

export interface Draft extends Record<DraftText, string> {
  /** What it is for, whose it is, how it is reached. */
  step: 1 | 2 | 3;
  kind: ModelKind;
  /** Null for an address of the person's own, missing before the choice. */
  service?: ServicePreset | null | undefined;
  setDefault: boolean;
  /** Nobody is in the middle of typing the address. */
  isAddressWhole: boolean;
  /** By address: the wire format that is certain, and the models that there are. */
  known: Map<string, { format: string; models: readonly string[] }>;
  question?: Question;
  isFetching: boolean;
  isSaving: boolean;
}

let latest: Draft | null = null;
let returnView = modelsPage.view;
unsavedKey.provide(() => latest?.key.trim() ?? '');

export const draftChanged = port<[]>('[Settings] 添加模型页更新时出错:');

/** Null when the person has gone elsewhere. Whoever waited compares: another draft may have begun. */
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
    isAddressWhole: true,
    known: new Map(),
    isFetching: false,
    isSaving: false,
  };
  setModelSectionView('add');
}

export const closeModelAddPage = () => setModelSectionView(returnView);

/** The form is out of sight, though the models page stays where it is. */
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
  // Each kind has services of its own.
  changeDraft({ step: 2, ...(kind !== currentDraft()?.kind && { kind, service: undefined }) });
}

/** Without an id, the address is the person's own. */
export function chooseService(id = '') {
  const draft = currentDraft();
  if (!draft) return;
  const service = kindRow(draft.kind).services.find((preset) => preset.id === id) ?? null;
  if (id && !service) return;
  // Whoever only looked at the step before finds again what they had typed.
  if (service === draft.service) return changeDraft({ step: 3 });
  const { name = '', url = '', model = '', models = [], protocol = '' } = service ?? {};
  changeDraft({
    step: 3,
    service,
    name,
    url,
    model,
    // The key of one vendor is none of another's business.
    key: '',
    isAddressWhole: true,
    known: new Map(service && [[url, { format: protocol, models }]]),
    question: undefined,
  });
}

export function stepBack() {
  const step = currentDraft()?.step;
  if (step === 1) closeModelAddPage();
  else if (step) changeDraft({ step: step === 3 ? 2 : 1 });
}

export const addressOf = ({ url }: Draft) => tidyAddress(url);

export const keyOf = ({ key }: Draft) => tidyKey(key);

/** Models to choose from. The vendor's own are offered also where its address was replaced, for instance by a relay's. */
export const candidatesOf = (draft: Draft) => draft.known.get(addressOf(draft))?.models ?? draft.service?.models ?? [];
