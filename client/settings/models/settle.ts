import { firstReady } from '../../base/gap.ts';
import { chatModelKey, chatProviderById, parseChatModelKey } from '../../chat/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import type { ChatModelPair } from '../../state/records.ts';
import { chatModelChoices, isOffered } from './choices.ts';
import { kindRow } from './kinds.ts';
import { bindRecall, recallChoice } from './memory-binding.ts';
import { bindVision, visionChoice } from './vision-binding.ts';

/**
 * Points every use at something that exists: the default falls to the first model that can
 * answer, the others to nobody. Called before each save, so that what is stored is what the selects show.
 */
export function settleBindings() {
  const { settings } = state;
  const models = chatModelChoices();
  const offered = (pair: ChatModelPair) => isOffered(models, chatModelKey(pair));
  if (!offered(settings.defaultChatModel)) {
    const pairs = models.map(({ value }) => parseChatModelKey(value));
    const heir = firstReady(pairs, ({ providerId }) => kindRow('chat').gap(chatProviderById(providerId)!));
    settings.defaultChatModel = heir ?? { providerId: '', model: '' };
  }
  settings.fallbackChatModels = settings.fallbackChatModels.filter(offered);
  if (settings.memoryModelPair && !offered(settings.memoryModelPair)) settings.memoryModelPair = null;
  // A separate address for pictures is nobody's to take away: its key may just not have been read yet.
  if (!settings.visionBaseUrl.trim()) bindVision(visionChoice());
  for (const kind of ['embedding', 'rerank'] as const) bindRecall(kind, recallChoice(kind));
}
