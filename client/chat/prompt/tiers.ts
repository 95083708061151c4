import type { RequestMessage } from '../types.ts';
import { PROMPT_TIER_LABELS } from './texts.ts';

/** When instructions conflict, the smaller tier wins. */
export type PromptTier = 1 | 2 | 3 | 4 | 5;

/** One place in a prompt's layout. Without text it is left out; each text of a list becomes a block. */
export type PromptRow = readonly [tier: PromptTier, text: string | false | readonly string[]];

/** The blocks of a layout, in its order. */
export function promptTexts(rows: readonly PromptRow[], { tiered = true } = {}): string[] {
  return rows.flatMap(([tier, text]) => {
    const texts = [text || []].flat();
    return tiered ? texts.map((one) => promptTierText(tier, one)) : texts;
  });
}

/** The tier is told in the text alone: strict gateways refuse messages with fields that they don't know. */
function promptTierText(tier: PromptTier, content: string): string {
  return `【提示词层级 ${tier}｜${PROMPT_TIER_LABELS[tier]}】\n${content}`;
}

export function systemMessages(texts: readonly string[]): RequestMessage[] {
  return texts.map((content) => ({ role: 'system', content }));
}
