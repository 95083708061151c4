/** How hard the model thinks. Every wire format, and every vendor within it, has its own fields for this. */
import { THINKING_EFFORTS } from '../../state/config/thinking.ts';
import type { Settings } from '../../state/settings/defaults.ts';
import { belongsTo } from './vendor.ts';

export type ThinkingVendor = 'deepseek' | 'anthropic' | 'openai' | 'generic';

type Target = Pick<Settings, 'baseUrl' | 'model'>;

export function isDeepSeekOfficial(baseUrl: string): boolean {
  return belongsTo('deepseek', baseUrl);
}

/** Whose conventions a request follows. The vendor's own address decides; behind a gateway, the model's name does. */
export function detectThinkingVendor({ baseUrl, model }: Target): ThinkingVendor {
  const owner = (['deepseek', 'anthropic', 'openai'] as const).find((vendor) => belongsTo(vendor, baseUrl));
  if (owner) return owner;
  if (/claude|anthropic/i.test(model)) return 'anthropic';
  if (/gpt-5|gpt-4\.1|o1|o3|o4|codex/i.test(model)) return 'openai';
  if (/deepseek|reasoner/i.test(model)) return 'deepseek';
  return 'generic';
}

/** The vendor's word for a level; null for "off" and for anything that isn't a level. */
export function mapThinkingEffort(level: string | undefined, vendor: ThinkingVendor): string | null {
  const effort = level?.trim().toLowerCase();
  if (!effort || effort === 'off' || !THINKING_EFFORTS.includes(effort)) return null;
  return vendor === 'openai' && effort === 'max' ? 'high' : effort;
}

/** The fields of a request body that switch thinking on or off. */
export function buildThinkingParams(
  thinking: unknown,
  level: string | undefined,
  format: string,
  target: Target,
): object {
  const effort = thinking ? mapThinkingEffort(level, detectThinkingVendor(target)) : null;
  switch (format) {
    case 'anthropic':
      return {
        reasoning: { effort: thinking ? (effort ?? 'high') : 'none' },
        ...(effort && { output_config: { effort } }),
      };
    case 'openai-responses':
      return thinking ? { reasoning: { effort: effort ?? 'medium' } } : {};
    default:
      // "disabled" is said outright: DeepSeek thinks unless it is told not to.
      return {
        thinking: { type: thinking ? 'enabled' : 'disabled' },
        ...(effort && { reasoning_effort: effort }),
      };
  }
}
