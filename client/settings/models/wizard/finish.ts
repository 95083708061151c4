/** From a draft to a provider. Both ways there wait for the service, and nothing happens for a draft that was left meanwhile. */
import { fetchModelList } from '../../../chat/models/model-list.ts';
import { chatModelKey } from '../../../chat/models/pairs.ts';
import { DEFAULT_CHAT_FORMAT } from '../../../state/config/formats.ts';
import { changeSettings } from '../../save.ts';
import { applyModelBinding } from '../bindings.ts';
import { openProviderDetail } from '../page.ts';
import { addProvider } from '../providers.ts';
import { isWebAddress } from '../address.ts';
import { addressOf, candidatesOf, changeDraft, currentDraft, keyOf, type Draft, type DraftText } from './draft.ts';
import { protocolOf, runModelAddDetect } from './protocol.ts';

/** How long the person waits for what the service says of its models, and of its format, which can't be changed later. */
const LIST_PATIENCE_MS = 2_000;
const FORMAT_PATIENCE_MS = 20_000;

const heardFrom = (draft: Draft, patienceMs: number) =>
  Promise.race([runModelAddDetect(draft), new Promise<void>((end) => setTimeout(end, patienceMs))]);

export const modelAddSupportsFetch = ({ kind, service }: Draft) =>
  !service?.fixed && ['chat', 'embedding', 'rerank'].includes(kind);

/** Completes with the number of models; with 0 when nobody is waiting for them any more. */
export async function fetchModelAddModels(draft: Draft): Promise<number> {
  if (draft.isFetching) return 0;
  const address = addressOf(draft);
  const isAwaited = () => currentDraft() === draft && addressOf(draft) === address;
  changeDraft({ isFetching: true });
  try {
    if (!address) throw new Error('请先填写接口地址');
    await heardFrom(draft, FORMAT_PATIENCE_MS);
    const format = draft.kind === 'chat' ? protocolOf(draft) : DEFAULT_CHAT_FORMAT;
    const models = await fetchModelList(address, keyOf(draft), format);
    if (!isAwaited()) return 0;
    draft.known.set(address, { format, models });
    changeDraft({ model: draft.model.trim() || models[0]! });
    return models.length;
  } catch (error) {
    if (!isAwaited()) return 0;
    throw error;
  } finally {
    if (currentDraft() === draft) changeDraft({ isFetching: false });
  }
}

/** The first thing without which there is no provider. */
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
 * Completes with whether there is a new provider. Its format can't be changed later, so a search
 * for it is first brought to its end. Whoever presses twice finds the draft gone the second time.
 */
export async function createModelFromAdd(draft: Draft): Promise<boolean> {
  if (findGap(draft)) return false;
  changeDraft({ isSaving: true });
  // Where the format is certain, only the list of models may still come.
  await heardFrom(draft, draft.known.has(addressOf(draft)) ? LIST_PATIENCE_MS : FORMAT_PATIENCE_MS);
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
