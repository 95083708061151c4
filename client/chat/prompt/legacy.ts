/*
 * Lays out a role-play request whose instructions all share one system message. The caller brings
 * the gathered inputs and the memory; the rows fix order and tier, promptTexts drops those without
 * text and heads the rest with their tier, and the joined blocks go ahead of the recent history
 * and the user's new words.
 */
import type { RequestMessage } from '../../providers/types.ts';
import { buildRoleplayUserContent, getRecentHistoryMessages } from './dialogue.ts';
import type { PromptInputs } from './inputs.ts';
import { cardText, getConversationPromptText, personaName, worldText } from './persona.ts';
import {
  imageRules,
  PROMPT_TIER_RULES,
  rankedMemoryRules,
  ROLEPLAY_TURN_ANCHOR,
  THINKING_LANGUAGE_PROMPT,
  THIRD_PERSON_GM_PROMPT,
  VOICE_SCRIPT_RULES,
} from './texts.ts';
import { promptTexts } from './tiers.ts';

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
export function legacyPrompt({
  text,
  conversation,
  answered,
  card,
  memory,
  relatedMemories,
  image,
  thinking,
  includeVoiceJp,
  thirdPerson,
  hasPresentation,
  computerOff,
  ask,
}: PromptInputs & LegacyMemory): RequestMessage[] {
  const name = personaName(card);
  // No entries join to an empty string, which drops the row of related memories and, if the
  // general memory is empty too, the rules for both.
  const related = relatedMemories.map(({ date, content }) => `${date}: ${content}`).join('\n');
  // A falsy text leaves out its row, so conditions can stand inline with &&. A row that holds a
  // list gives one block per text, each under its own tier heading.
  const blocks = promptTexts([
    [1, PROMPT_TIER_RULES],
    [1, thirdPerson && THIRD_PERSON_GM_PROMPT],
    [2, `${worldText(card)}\n\n${cardText(card)}`],
    [1, thinking && THINKING_LANGUAGE_PROMPT],
    [2, getConversationPromptText(conversation)],
    [1, includeVoiceJp && `# 内部配音字段（不要展示给用户）\n${VOICE_SCRIPT_RULES}`],
    [1, (memory || related) && rankedMemoryRules(name)],
    [5, related && `# 当前话题的相关记忆\n${related}`],
    [5, memory && `# 一般长期记忆\n${memory}`],
    [1, image && `# 图片对话中的角色一致性（最高优先级）\n${imageRules(name)}`],
    [3, hasPresentation && PRESENTATION_TAG_GUIDE],
    [4, ask('phone')],
    [4, computerOff && ask('computerOff')],
    [4, ask('command')],
    [4, ask('manuals')],
    [1, ROLEPLAY_TURN_ANCHOR],
  ]);
  return [
    { role: 'system', content: blocks.join('\n\n') },
    ...getRecentHistoryMessages(text, conversation, answered),
    { role: 'user', content: buildRoleplayUserContent(text, image) },
  ];
}
