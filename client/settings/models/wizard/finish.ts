/** What needs answers of the service: fetching its models and adding the provider. Answers that come after the user has left the draft are ignored. */
import { ClientApiError } from '../../../base/errors/client-api-error.ts';
import { fetchOfferedModels } from '../../../providers/models/model-list.ts';
import { chatModelKey } from '../../../providers/models/pairs.ts';
import { DEFAULT_CHAT_FORMAT } from '../../../state/config/formats.ts';
import { changeSettings } from '../../save.ts';
import { isWebAddress } from '../address.ts';
import { applyModelBinding } from '../bindings.ts';
import { firstModelFor } from '../choices.ts';
import { openProviderDetail } from '../page.ts';
import { addProvider } from '../providers.ts';
import { addressOf, candidatesOf, changeDraft, currentDraft, keyOf, type Draft, type DraftText } from './draft.ts';
import { protocolOf, runModelAddDetect } from './protocol.ts';

/** How long to wait for the list of models, and for the wire format, which can't be changed later. */
const LIST_TIMEOUT_MS = 2_000;
const FORMAT_TIMEOUT_MS = 20_000;

const detectWithin = (draft: Draft, timeoutMs: number) =>
  Promise.race([runModelAddDetect(draft), new Promise<void>((end) => setTimeout(end, timeoutMs))]);

export const modelAddSupportsFetch = ({ kind, service }: Draft) =>
  !service?.fixed && ['chat', 'embedding', 'rerank'].includes(kind);

/** Returns the number of models, or 0 if the user has left the draft or changed the address. */
export async function fetchModelAddModels(draft: Draft): Promise<number> {
  if (draft.isFetching) return 0;
  const address = addressOf(draft);
  const isCurrent = () => currentDraft() === draft && addressOf(draft) === address;
  changeDraft({ isFetching: true });
  try {
    if (!address) throw new ClientApiError('APP_BAD_URL', '请先填写接口地址');
    await detectWithin(draft, FORMAT_TIMEOUT_MS);
    const format = draft.kind === 'chat' ? protocolOf(draft) : DEFAULT_CHAT_FORMAT;
    const models = await fetchOfferedModels(address, keyOf(draft), format);
    if (!isCurrent()) return 0;
    draft.known.set(address, { format, models: models.map(({ name }) => name) });
    changeDraft({ model: draft.model.trim() || firstModelFor(draft.kind, models) });
    return models.length;
  } catch (error) {
    if (!isCurrent()) return 0;
    throw error;
  } finally {
    if (currentDraft() === draft) changeDraft({ isFetching: false });
  }
}

/** The first field that must be filled before the provider can be added. */
export function findGap(draft: Draft): { field: DraftText; text: string } | null {
  const address = addressOf(draft);
  if (!draft.name.trim()) return { field: 'name', text: '请填写名称' };
  if (!draft.service?.fixed) {
    if (!address) return { field: 'url', text: '请填写接口地址' };
    if (!isWebAddress(address)) return { field: 'url', text: '接口地址不完整，应类似 https://api.example.com/v1' };
  }
  if (!draft.model.trim()) return { field: 'model', text: '请填写模型名' };
  return null;
}

/**
 * Returns whether the provider was added. That waits for the detection of the wire format, which
 * can't be changed later. A second press adds no second provider: by then the draft is gone.
 */
export async function createModelFromAdd(draft: Draft): Promise<boolean> {
  if (findGap(draft)) return false;
  changeDraft({ isSaving: true });
  // If the format is certain, only the list of models is still missing.
  await detectWithin(draft, draft.known.has(addressOf(draft)) ? LIST_TIMEOUT_MS : FORMAT_TIMEOUT_MS);
  if (currentDraft() !== draft) return false;
  const { kind, name } = draft;
  const model = draft.model.trim();
  const id = changeSettings(() => {
    const newId = addProvider(kind, protocolOf(draft), {
      name,
      baseUrl: addressOf(draft),
      apiKey: keyOf(draft),
      model,
      models: candidatesOf(draft),
    });
    if (draft.setDefault) applyModelBinding(kind, kind === 'chat' ? chatModelKey({ providerId: newId, model }) : newId);
    return newId;
  });
  openProviderDetail(kind, id);
  return true;
}
