/** The service behind the default chat model, and how it is asked. */
import { chatProviderById, chatProviderToSettings } from '../chat/models/pairs.ts';
import { state } from '../state/app-state.ts';
import { CHAT_API_FORMATS, type ChatApiFormat } from '../state/config/formats.ts';
import type { ProviderProfile } from '../state/records.ts';
import type { Settings } from '../state/settings/defaults.ts';
import { migrateLegacyChatProviderSettings } from '../state/settings/migrate-chat.ts';
import { persistSettings, saveApiSecrets, setProviderSecret } from '../state/settings/index.ts';

export interface Connection {
  apiFormat: string;
  baseUrl: string;
  model: string;
  apiKey: string;
}

/** The default model's provider. While there is none, it is the first of the list, which the first edit makes the default. */
function defaultProvider(): ProviderProfile {
  const { settings } = state;
  // Another device may have removed the last one.
  if (settings.chatProviders.length === 0) state.settings = migrateLegacyChatProviderSettings(settings);
  const { defaultChatModel, chatProviders } = state.settings;
  return chatProviderById(defaultChatModel.providerId) ?? chatProviders[0]!;
}

export function currentConnection(): Connection {
  return chatProviderToSettings(defaultProvider(), state.settings.defaultChatModel.model);
}

/** The address and the model that a format proposes. */
export function proposalOf(apiFormat: string) {
  return CHAT_API_FORMATS[apiFormat as ChatApiFormat];
}

/** Empty fields take what the format proposes, and so do fields that still hold the proposal of the format before. */
export function changeConnection(change: Partial<Connection>) {
  const before = currentConnection();
  const { apiFormat, baseUrl, model } = { ...before, ...change };
  const oldProposal = proposalOf(before.apiFormat);
  const proposal = proposalOf(apiFormat);

  const provider = defaultProvider();
  provider.apiFormat = apiFormat;
  provider.baseUrl = !baseUrl || baseUrl === oldProposal.defaultBaseUrl ? proposal.defaultBaseUrl : baseUrl;
  setModel(provider, !model || model === oldProposal.defaultModel ? proposal.defaultModel : model);
  if (change.apiKey !== undefined) saveKey(provider.id, change.apiKey);
  persistSettings();
}

export function changeReplies(change: Partial<Pick<Settings, 'thinkingEffort' | 'thirdPerson'>>) {
  Object.assign(state.settings, change);
  state.settings.thinkingMode = state.settings.thinkingEffort !== 'off';
  persistSettings();
}

function setModel(provider: ProviderProfile, model: string) {
  const { models = [], selectedModels = [] } = provider;
  const previous = state.settings.defaultChatModel.model;
  // A name typed by hand gives way to the next; one that the service offers stays ticked.
  const ticked = selectedModels.filter((name) => name !== previous || models.includes(name));
  provider.selectedModels = [...new Set([...ticked, model])];
  provider.model = model;
  state.settings.defaultChatModel = { providerId: provider.id, model };
}

function saveKey(providerId: string, key: string) {
  setProviderSecret(providerId, key);
  const { chatProviderKeys } = state.settings;
  saveApiSecrets({ chatProviderKeys }).catch((error) => console.warn('[BYOK] 密钥存储失败，下次启动可能要重新填写', error));
}
