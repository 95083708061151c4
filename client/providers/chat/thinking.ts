/** How vendors name the levels of thinking. The fields that carry them belong to the wire formats. */
import { serviceAt } from '../../../common/services.ts';
import { THINKING_EFFORTS } from '../../state/settings/defaults.ts';

type ThinkingVendor = 'deepseek' | 'anthropic' | 'openai' | 'generic';

export function isDeepSeekOfficial(baseUrl: string): boolean {
  return serviceAt(baseUrl) === 'deepseek';
}

/** The vendor whose conventions a request follows. The host decides or, behind a gateway, the model's name. */
export function detectThinkingVendor({ baseUrl, model }: { baseUrl: string; model: string }): ThinkingVendor {
  const owner = serviceAt(baseUrl);
  if (owner === 'deepseek' || owner === 'anthropic' || owner === 'openai') return owner;
  if (/claude|anthropic/i.test(model)) return 'anthropic';
  if (/gpt-5|gpt-4\.1|o1|o3|o4|codex/i.test(model)) return 'openai';
  if (/deepseek|reasoner/i.test(model)) return 'deepseek';
  return 'generic';
}

/** Whether thinking has Qwen's switch. Its hosts use that for other makers' models, too. */
export function hasQwenSwitch({ baseUrl, model }: { baseUrl: string; model: string }): boolean {
  return serviceAt(baseUrl) === 'dashscope' || serviceAt(baseUrl) === 'siliconflow' || /qwen|qwq/i.test(model);
}

/** The vendor's word for a level; null for "off" and for anything that isn't a level. */
export function mapThinkingEffort(level: string | undefined, vendor: ThinkingVendor): string | null {
  const effort = level?.trim().toLowerCase();
  if (!effort || effort === 'off' || !THINKING_EFFORTS.includes(effort)) return null;
  return vendor === 'openai' && effort === 'max' ? 'high' : effort;
}
