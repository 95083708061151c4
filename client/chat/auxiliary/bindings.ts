/**
 * A binding is the setting that names the provider for embedding or reranking: empty for none, the id of a dedicated
 * provider, "chat:" for the chat model in use, or "chat:provider:model".
 */
const CHAT_PREFIX = 'chat:';

export function isChatModelBinding(binding: string): boolean {
  return binding.startsWith(CHAT_PREFIX);
}

export function isChatCurrentBinding(binding: string): boolean {
  return binding === CHAT_PREFIX;
}

export function chatCurrentBindingValue(): string {
  return CHAT_PREFIX;
}

export function chatModelBindingValue(providerId: string, model: string): string {
  return `${CHAT_PREFIX}${providerId}:${model}`;
}

/** The named chat model; null for every other binding. A model's name may contain colons. */
export function parseChatModelBinding(binding: string): { providerId: string; model: string } | null {
  const [, providerId, model] = /^chat:([^:]+):(.+)$/s.exec(binding) ?? [];
  return providerId && model ? { providerId, model } : null;
}
