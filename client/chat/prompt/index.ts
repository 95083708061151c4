/*
 * Builds the request messages for role-play in two layouts, and the persona's system messages
 * alone for other requests. Both layouts start from the same gathered inputs and differ in the
 * form in which they take the memory. Without a memory service they get empty values, and the
 * prompt is still built.
 */
import type { RequestMessage } from '../../providers/types.ts';
import { buildUserProfileSystemMessage } from '../../state/profile/index.ts';
import type { CharacterCard } from '../../state/records.ts';
import { memory } from '../services.ts';
import { actionGuide, gatherInputs, type PromptOptions } from './inputs.ts';
import { layeredPrompt } from './layered.ts';
import { legacyPrompt } from './legacy.ts';
import { cardText, worldText } from './persona.ts';
import { ROLEPLAY_CORE_PROTOCOL } from './texts.ts';
import { promptTexts, systemMessages } from './tiers.ts';

export type { PromptOptions } from './inputs.ts';

const LEGACY_DIARY_DAYS = 7;

/** The request messages of one role-play call. */
export function buildLayeredRoleplayMessages(text: string, options: PromptOptions = {}): RequestMessage[] {
  const inputs = gatherInputs(text, options);
  // A text can be a notice of the system, so the memory is searched for the request behind it if
  // there is one. The conversation comes from inputs, where the current one has already been
  // filled in.
  const query = { text: options.request ?? text, conversation: inputs.conversation };
  return layeredPrompt({ ...inputs, memory: memory.current?.formatRoleplayMemoryForPrompt(query) ?? '' });
}

/** The same in the older layout. */
export function buildLegacyRoleplayMessages(text: string, options: PromptOptions = {}): RequestMessage[] {
  const inputs = gatherInputs(text, options);
  const query = { text: options.request ?? text, conversation: inputs.conversation };
  return legacyPrompt({
    ...inputs,
    memory: memory.current?.formatMemoryForPrompt(LEGACY_DIARY_DAYS) ?? '',
    relatedMemories: memory.current?.getRelatedMemories(query) ?? [],
  });
}

/** The persona alone, for requests outside a turn. */
export function buildCharacterSystemMessages(card: CharacterCard, { tiered = false } = {}): RequestMessage[] {
  // No conversation goes in, so its own settings, its messages and the memory stay out.
  const blocks = promptTexts(
    [
      [1, ROLEPLAY_CORE_PROTOCOL],
      [2, worldText(card)],
      [2, cardText(card)],
      [1, actionGuide()],
      [2, buildUserProfileSystemMessage()],
    ],
    { tiered },
  );
  return systemMessages(blocks);
}
