/** How the model's context is shared out among the tiers of the memory page, and which conversation that page shows. */
import { asText, isRecord, parseJson } from '../../base/json.ts';
import { Store } from '../../platform/store/index.ts';
import { findConversation, state } from '../../state/app-state.ts';

const MEMORY_TIERS_KEY = 'ostrel_memory_tiers';

/** The sizes of the tiers in tokens, from left to right on one scale. What remains belongs to the hot tier. */
export interface MemoryTierSizes {
  model_context_tokens: number;
  idle_tokens: number;
  warm_tokens: number;
}

interface MemoryTierConfig extends MemoryTierSizes {
  /** The conversation that the memory page showed last. */
  last_conv_id: string;
}

export interface EffectiveTiers extends MemoryTierSizes {
  hot_tokens: number;
  compressionEnabled: boolean;
}

export const MEMORY_TIERS_DEFAULT: Readonly<MemoryTierSizes> = Object.freeze({
  model_context_tokens: 1_000_000,
  idle_tokens: 200_000,
  warm_tokens: 250_000,
});

export const LEAST_CONTEXT_TOKENS = 1000;

/** Makes the sizes fit the scale. If two don't fit together, the one that was moved yields. */
export function normalizeMemoryTierConfig(
  sizes: Partial<Record<keyof MemoryTierSizes, unknown>>,
  moved: 'idle_tokens' | 'warm_tokens' = 'warm_tokens',
): MemoryTierSizes {
  const size = (name: keyof MemoryTierSizes) => {
    const given = sizes[name];
    const number = typeof given === 'string' && given.trim() ? Number(given) : given;
    return Math.round(typeof number === 'number' && Number.isFinite(number) ? number : MEMORY_TIERS_DEFAULT[name]);
  };
  const total = Math.max(LEAST_CONTEXT_TOKENS, size('model_context_tokens'));
  const within = (tokens: number, room: number) => Math.min(Math.max(0, tokens), room);
  const fitted = {
    model_context_tokens: total,
    idle_tokens: within(size('idle_tokens'), total),
    warm_tokens: within(size('warm_tokens'), total),
  };
  const other = moved === 'idle_tokens' ? 'warm_tokens' : 'idle_tokens';
  return { ...fitted, [moved]: within(fitted[moved], total - fitted[other]) };
}

export function loadMemoryTierConfig(): MemoryTierConfig {
  const stored: unknown = parseJson(Store.getItem(MEMORY_TIERS_KEY) ?? '');
  const known = isRecord(stored) ? stored : {};
  const last_conv_id = typeof known.last_conv_id === 'string' ? known.last_conv_id : '';
  return { ...normalizeMemoryTierConfig(isRecord(stored) ? inTodaysForm(stored) : {}), last_conv_id };
}

/**
 * Reads sizes of the first version, which gave each tier a size of its own. Only the warm one's still means something.
 */
function inTodaysForm(stored: Record<string, unknown>): Record<string, unknown> {
  const isFirst = !Number.isFinite(Number.parseFloat(asText(stored.model_context_tokens)));
  if (!isFirst) return stored;
  const { hot_max_tokens: hot, warm_max_tokens: warm } = stored;
  return typeof hot === 'number' && typeof warm === 'number' ? { warm_tokens: Math.min(warm, 600_000) } : {};
}

/** Saves the sizes and, if given, the conversation. Returns what was saved. */
export function saveMemoryTierConfig(sizes: MemoryTierSizes & { last_conv_id?: string }): MemoryTierConfig {
  const { last_conv_id = loadMemoryTierConfig().last_conv_id } = sizes;
  const config = { ...normalizeMemoryTierConfig(sizes), last_conv_id };
  Store.setItem(MEMORY_TIERS_KEY, JSON.stringify(config));
  Store._flush();
  return config;
}

/** The conversation that the memory page shows: the chosen one, else that of the last visit, else the first. */
export function ensureMemoryConvFilter(): string {
  const isThere = (id: string) => findConversation(id) !== null;
  if (!isThere(state.memoryFilterConvId)) {
    const { last_conv_id } = loadMemoryTierConfig();
    state.memoryFilterConvId = isThere(last_conv_id) ? last_conv_id : (state.conversations[0]?.id ?? '');
  }
  return state.memoryFilterConvId;
}

export function rememberMemoryConv(id: string) {
  state.memoryFilterConvId = id;
  saveMemoryTierConfig({ ...loadMemoryTierConfig(), last_conv_id: id });
}

/**
 * The sizes that count now. While memories aren't written by themselves there is no warm tier, and the hot one gets its
 * room.
 */
export function memoryTierEffective(sizes: MemoryTierSizes): EffectiveTiers {
  const { model_context_tokens, idle_tokens } = sizes;
  const compressionEnabled = state.settings.autoMemory;
  const warm_tokens = compressionEnabled ? sizes.warm_tokens : 0;
  return { ...sizes, warm_tokens, hot_tokens: model_context_tokens - idle_tokens - warm_tokens, compressionEnabled };
}

/** Writes an amount of tokens as 12.8万. */
export function memoryTierFormatTokens(tokens: number): string {
  return tokens < 10_000 ? String(tokens) : `${Math.round(tokens / 1000) / 10}万`;
}
