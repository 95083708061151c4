/** The role-play prompt: its parts, their order, and which of them wins when they conflict. */
import type { RequestMessage } from '../../providers/types.ts';
import { getCurrentConversation } from '../../state/app-state.ts';
import type { CharacterCard } from '../../state/records.ts';
import { memory } from '../services.ts';
import { memoryWithout } from '../withheld.ts';
import { dialogueMessages } from './dialogue.ts';
import { actionGuide, gatherInputs, type PromptInputs, type PromptOptions } from './inputs.ts';
import { showsAny } from './pictures.ts';
import {
  ROLEPLAY_CORE_PROTOCOL,
  ROLEPLAY_PROMPT_STRUCTURE_MODE,
  imageRules,
  memoryRules,
  PROMPT_TIER_RULES,
  ROLEPLAY_TURN_ANCHOR,
  THINKING_LANGUAGE_PROMPT,
  narratorPrompt,
  TIME_RULES,
  VOICE_SCRIPT_SECTION,
  rankedMemoryRules,
  VOICE_SCRIPT_RULES,
  PROMPT_TIER_LABELS,
} from './texts.ts';
import {
  buildUserProfileSystemMessage,
  cardText,
  getConversationPromptText,
  personaName,
  worldText,
} from './user-texts.ts';

const LEGACY_DIARY_DAYS = 7;

/** The request messages of one role-play call. */
export const buildRoleplayMessages =
  ROLEPLAY_PROMPT_STRUCTURE_MODE === 'legacy-v1' ? buildLegacyRoleplayMessages : buildLayeredRoleplayMessages;

export function buildLayeredRoleplayMessages(text: string, options: PromptOptions = {}): RequestMessage[] {
  const inputs = gatherInputs(text, options);
  return layeredPrompt({ ...inputs, memory: rememberedFor(text, options) });
}

/** What she remembers that may matter for her reply to a text; may be empty. */
export const rememberedFor = (
  text: string,
  { request = text, conversation = getCurrentConversation() }: PromptOptions,
) => memory.current?.formatRoleplayMemoryForPrompt({ text: request, conversation }) ?? '';

export function buildLegacyRoleplayMessages(text: string, options: PromptOptions = {}): RequestMessage[] {
  const inputs = gatherInputs(text, options);
  const query = { text: options.request ?? text, conversation: inputs.conversation };
  return legacyPrompt({
    ...inputs,
    memory: memory.current?.formatMemoryForPrompt(LEGACY_DIARY_DAYS) ?? '',
    relatedMemories: memory.current?.getRelatedMemories(query) ?? [],
  });
}

/** The system messages that describe the persona alone, for requests outside a turn. */
export function buildCharacterSystemMessages(card: CharacterCard, { tiered = false } = {}): RequestMessage[] {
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

/**
 * The current layout of the prompt, row by row. `memory`: what the persona remembers about the user's words; may be
 * empty.
 */
export function layeredPrompt(inputs: PromptInputs & { memory: string }): RequestMessage[] {
  const { card, hasComputer, computerOff, ask } = inputs;
  const memory = memoryWithout(inputs.memory, inputs.leftOut);
  const name = personaName(card);
  const computerReady = hasComputer && !computerOff;
  const blocks = promptTexts([
    [1, PROMPT_TIER_RULES],
    [1, inputs.thirdPerson ? narratorPrompt(name, inputs.user) : ROLEPLAY_CORE_PROTOCOL],
    [1, inputs.thinking && THINKING_LANGUAGE_PROMPT],
    [2, worldText(card)],
    [2, cardText(card)],
    [1, inputs.actionGuide],
    [2, inputs.profile],
    [2, getConversationPromptText(inputs.conversation)],
    [1, inputs.includeVoiceJp && VOICE_SCRIPT_SECTION],
    [1, ROLEPLAY_TURN_ANCHOR],
    [1, TIME_RULES],
    [4, ask('phone')],
    [4, computerOff && ask('computerOff')],
    [4, !hasComputer && ask('computerAbsent')],
    [4, computerReady && ask('capabilities')],
    [4, computerReady && ask('conduct')],
    [4, ask('command')],
    [3, ask('pluginHints')],
    // What changes with the user's words stands last: services charge less for a prompt that begins as the last one did.
    [1, memory && memoryRules(name, inputs.others, inputs.search)],
    [5, memory && `# 本轮参考记忆数据\n<reference_memory>\n${memory}\n</reference_memory>`],
    [1, showsPicture(inputs) && `# 图片对话中的角色一致性\n${imageRules(name)}`],
    [4, computerReady && ask('manuals')],
  ]);
  return [...systemMessages(blocks), ...dialogueMessages(inputs)];
}

const PRESENTATION_TAG_GUIDE = `# Live2D 表情与动作控制（可选标签）
可以在回复里加标签，让画面上的形象做出表情和动作。标签会被自动移除，用户看不到。可用的标签：
[表情:happy] [表情:sad] [表情:blush] [表情:angry] [表情:think] [表情:cry] [表情:shy]
[动作:wave] [动作:bow]
只在合适的地方使用。`;

interface LegacyMemory {
  /** The whole memory as one text; may be empty. */
  memory: string;
  /** Diary entries about the subject of the user's words. */
  relatedMemories: readonly { date: string; content: string }[];
}

/** The older layout: all blocks in one system message. */
export function legacyPrompt(inputs: PromptInputs & LegacyMemory): RequestMessage[] {
  const { card, relatedMemories, computerOff, leftOut, ask } = inputs;
  const memory = memoryWithout(inputs.memory, leftOut);
  const name = personaName(card);
  const rows = relatedMemories.map(({ date, content }) => `${date}: ${content}`);
  const related = memoryWithout(rows.join('\n'), leftOut);
  const blocks = promptTexts([
    [1, PROMPT_TIER_RULES],
    [1, inputs.thirdPerson && narratorPrompt(name, inputs.user)],
    [2, `${worldText(card)}\n\n${cardText(card)}`],
    [1, inputs.thinking && THINKING_LANGUAGE_PROMPT],
    [2, getConversationPromptText(inputs.conversation)],
    [1, inputs.includeVoiceJp && `# 内部配音字段（不要展示给用户）\n${VOICE_SCRIPT_RULES}`],
    [1, (memory || related) && rankedMemoryRules(name, inputs.others)],
    [5, related && `# 当前话题的相关记忆\n${related}`],
    [5, memory && `# 一般长期记忆\n${memory}`],
    [1, showsPicture(inputs) && `# 图片对话中的角色一致性（最高优先级）\n${imageRules(name)}`],
    [3, inputs.hasPresentation && PRESENTATION_TAG_GUIDE],
    [4, ask('phone')],
    [4, computerOff && ask('computerOff')],
    [4, ask('command')],
    [4, ask('manuals')],
    [1, ROLEPLAY_TURN_ANCHOR],
    [1, TIME_RULES],
  ]);
  return [{ role: 'system', content: blocks.join('\n\n') }, ...dialogueMessages(inputs)];
}

const showsPicture = ({ images, earlierPictures }: PromptInputs) => images.length > 0 || showsAny(earlierPictures);

/** The rank of a text in the prompt: when instructions conflict, the lower number wins. */
type PromptTier = 1 | 2 | 3 | 4 | 5;

/** One row of a prompt's layout. Each of its texts becomes a block; a row without text is left out. */
type PromptRow = readonly [tier: PromptTier, text: string | false | readonly string[]];

/** The blocks of a layout in their order. */
export function promptTexts(rows: readonly PromptRow[], { tiered = true } = {}): string[] {
  return rows.flatMap(([tier, text]) => {
    const texts = [text || []].flat();
    return tiered ? texts.map((one) => promptTierText(tier, one)) : texts;
  });
}

/** A block with its tier. The tier is part of the text, since strict gateways refuse messages with unknown fields. */
function promptTierText(tier: PromptTier, content: string): string {
  return `【提示词层级 ${tier}｜${PROMPT_TIER_LABELS[tier]}】\n${content}`;
}

export function systemMessages(texts: readonly string[]): RequestMessage[] {
  return texts.map((content) => ({ role: 'system', content }));
}
