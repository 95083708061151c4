/** How services are told to think, and how hard. Their names for it differ even within one wire format. */
import { serviceAt, SERVICES, type ThinkingSwitch } from '../../../common/services.ts';
import { isLocalAddress } from '../../../common/local-address.ts';
import { THINKING_EFFORTS } from '../../state/settings/defaults.ts';
import type { RequestBody, Way, Wish } from './wishes.ts';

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

/** The vendor's word for a level; null for "off" and for anything that isn't a level. */
export function mapThinkingEffort(level: string | undefined, vendor: ThinkingVendor): string | null {
  const effort = level?.trim().toLowerCase();
  if (!effort || effort === 'off' || !THINKING_EFFORTS.includes(effort)) return null;
  return vendor === 'openai' && effort === 'max' ? 'high' : effort;
}

/** The fields that switch thinking on or off. */
const SWITCHES = {
  thinking: (on: boolean) => ({ thinking: { type: on ? 'enabled' : 'disabled' } }),
  enable_thinking: (on: boolean) => ({ enable_thinking: on }),
  // The prompt templates of different makers read different names.
  template: (on: boolean) => ({ chat_template_kwargs: { enable_thinking: on, thinking: on } }),
};

/** The fields that hold the level, which may be the switch as well. */
const LEVELS = {
  reasoning_effort: (effort: string) => ({ reasoning_effort: effort }),
  reasoning: (effort: string) => ({ reasoning: { effort } }),
};

/** Thinks at a level, or at the one that nearly all models have. */
const atLevel = (fieldsFor: (effort: string) => RequestBody, effort: string): Way[] => [
  { fields: fieldsFor(effort) },
  { fields: fieldsFor('high'), isCompromise: true },
];

/** Thinks not at all, or as little as a model can that always thinks. */
const atNoLevel = (fieldsFor: (effort: string) => RequestBody): Way[] => [
  { fields: fieldsFor('none') },
  { fields: fieldsFor('low'), isCompromise: true, stillThinks: true },
];

/** Has a level as the switch. `effort` is null where none was chosen. */
export function levelWishes(thinking: boolean, effort: string | null, name: keyof typeof LEVELS = 'reasoning'): Wish[] {
  const fieldsFor = LEVELS[name];
  return [{ kind: 'thinking', ways: thinking ? atLevel(fieldsFor, effort ?? 'medium') : atNoLevel(fieldsFor) }];
}

/** What chat completions are told about thinking. */
export function thinkingWishes(thinking: boolean, effort: string | null, target: Place): Wish[] {
  const name = switchOf(target.baseUrl);
  if (name === 'reasoning_effort' || name === 'reasoning') return levelWishes(thinking, effort, name);
  const fields = switchFields(name, thinking, target);
  if (!thinking) {
    // Gateways pass on their makers' advice to set the level instead.
    const instead = atNoLevel(LEVELS.reasoning_effort).map((way) => ({ advisedAs: 'reasoning_effort', ...way }));
    return [{ kind: 'thinking', ways: [{ fields }, ...instead] }];
  }
  const level: Wish[] = effort ? [{ kind: 'effort', ways: atLevel(LEVELS.reasoning_effort, effort) }] : [];
  return [{ kind: 'thinking', ways: [{ fields }] }, ...level];
}

type Place = { baseUrl: string; model: string };

/** How the service at an address has its switch; "local" for the many kinds of servers that users run themselves. */
function switchOf(baseUrl: string): ThinkingSwitch | 'local' {
  const service = serviceAt(baseUrl);
  if (service) return SERVICES[service].thinking ?? 'thinking';
  return isLocalAddress(baseUrl) ? 'local' : 'thinking';
}

function switchFields(name: keyof typeof SWITCHES | 'local', on: boolean, { baseUrl, model }: Place): RequestBody {
  // Each kind of server reads one of these, and most ignore the others.
  if (name === 'local')
    return { ...SWITCHES.thinking(on), ...SWITCHES.template(on), ...(!on && LEVELS.reasoning_effort('none')) };
  // Other hosts of Qwen's models often keep its switch.
  const isQwenElsewhere = serviceAt(baseUrl) === null && /qwen|qwq/i.test(model);
  return { ...SWITCHES[name](on), ...(isQwenElsewhere && SWITCHES.enable_thinking(on)) };
}
