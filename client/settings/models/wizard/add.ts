/** Asks the service for what the user needn't know, and adds the provider. */
import { ClientApiError } from '../../../base/errors/client-api-error.ts';
import { pause } from '../../../base/pause.ts';
import { fetchOfferedModels } from '../../../providers/models/model-list.ts';
import { chatModelKey } from '../../../providers/models/pairs.ts';
import { DEFAULT_CHAT_FORMAT } from '../../../state/config/formats.ts';
import { changeSettings } from '../../save.ts';
import { applyModelBinding, currentGap, modelCurrentProvider } from '../bindings.ts';
import { kindRow, modelProviderList } from '../kinds.ts';
import { openProviderDetail } from '../navigation.ts';
import { addProvider } from '../providers.ts';
import { findEntryGap, findGap, lacksKey, programGap } from './doubts.ts';
import {
  addressOf,
  candidatesOf,
  changeDraft,
  chooseOfferedModel,
  currentDraft,
  type Draft,
  keyOf,
  protocolOf,
  runModelAddDetect,
  verdictOf,
} from './draft.ts';

/** How long to wait for the list of models, and for the wire format, which can't be changed later. */
const LIST_TIMEOUT_MS = 2_000;
const FORMAT_TIMEOUT_MS = 20_000;

function detectWithin(draft: Draft, timeoutMs: number): Promise<void> {
  // Meanwhile the user may have started the program, or downloaded a model.
  if (programGap(draft)) delete draft.detection;
  return Promise.race([runModelAddDetect(draft), pause(timeoutMs)]);
}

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

/** Whether the user saves a key of which they were told that it won't do. Some services refuse their list to good ones. */
const insistsOnKey = (draft: Draft) => draft.doubtedKey === keyOf(draft) && draft.model.trim() !== '';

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
