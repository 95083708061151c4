import type { RequestMessage } from '../../providers/types.ts';
import { PROMPT_TIER_LABELS } from './texts.ts';

/** When instructions conflict, the lower number wins. */
type PromptTier = 1 | 2 | 3 | 4 | 5;

/** One row of a prompt's layout. Each text becomes a block; a row without text is left out. */
type PromptRow = readonly [tier: PromptTier, text: string | false | readonly string[]];

/** The blocks of a layout, in its order. */
export function promptTexts(rows: readonly PromptRow[], { tiered = true } = {}): string[] {
  return rows.flatMap(([tier, text]) => {
    const texts = [text || []].flat();
    return tiered ? texts.map((one) => promptTierText(tier, one)) : texts;
  });
}

/** The tier is part of the text: strict gateways refuse messages with unknown fields. */
function promptTierText(tier: PromptTier, content: string): string {
  return `【提示词层级 ${tier}｜${PROMPT_TIER_LABELS[tier]}】\n${content}`;
}

export function systemMessages(texts: readonly string[]): RequestMessage[] {
  return texts.map((content) => ({ role: 'system', content }));
}
