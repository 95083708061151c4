/*
 * Lays out one role-play call: system blocks first, then the earlier messages, and at the end the
 * user's text. The blocks come from a table of rows, each with a tier and its text or texts. A row
 * that doesn't apply yields false or an empty value in place of a text.
 */
import type { RequestMessage } from '../../providers/types.ts';
import { buildRoleplayUserContent, getRecentHistoryMessages } from './dialogue.ts';
import type { PromptInputs } from './inputs.ts';
import { cardText, getConversationPromptText, personaName, worldText } from './persona.ts';
import {
  imageRules,
  memoryRules,
  PROMPT_TIER_RULES,
  ROLEPLAY_CORE_PROTOCOL,
  ROLEPLAY_TURN_ANCHOR,
  THINKING_LANGUAGE_PROMPT,
  THIRD_PERSON_GM_PROMPT,
  VOICE_SCRIPT_SECTION,
} from './texts.ts';
import { promptTexts, systemMessages } from './tiers.ts';

/** The layout of the prompt, row by row. `memory`: what the persona remembers about the user's words; may be empty. */
export function layeredPrompt({
  text,
  conversation,
  answered,
  card,
  profile,
  memory,
  image,
  thinking,
  includeVoiceJp,
  thirdPerson,
  actionGuide,
  canSearch,
  hasComputer,
  computerOff,
  ask,
}: PromptInputs & { memory: string }): RequestMessage[] {
  const name = personaName(card);
  // False in the phone app as well as when operations are switched off, so the rows that explain
  // how to operate never meet those that say why it isn't possible.
  const computerReady = hasComputer && !computerOff;
  // The number is the tier, not the position: the memory of tier 5 stands between rows of tier 1.
  // ask runs while the table is built, and just for places whose condition holds.
  const blocks = promptTexts([
    [1, PROMPT_TIER_RULES],
    [1, thirdPerson ? THIRD_PERSON_GM_PROMPT : ROLEPLAY_CORE_PROTOCOL],
    [1, thinking && THINKING_LANGUAGE_PROMPT],
    [2, worldText(card)],
    [2, cardText(card)],
    [1, actionGuide],
    [2, profile],
    [2, getConversationPromptText(conversation)],
    [1, memory && memoryRules(name, canSearch)],
    [5, memory && `# 本轮参考记忆数据\n<reference_memory>\n${memory}\n</reference_memory>`],
    [1, image && `# 图片对话中的角色一致性\n${imageRules(name)}`],
    [1, includeVoiceJp && VOICE_SCRIPT_SECTION],
    [1, ROLEPLAY_TURN_ANCHOR],
    [4, ask('phone')],
    [4, computerOff && ask('computerOff')],
    [4, !hasComputer && ask('computerAbsent')],
    [4, computerReady && ask('capabilities')],
    [4, computerReady && ask('conduct')],
    [4, computerReady && ask('manuals')],
    [4, ask('command')],
    [3, ask('pluginHints')],
  ]);
  return [
    ...systemMessages(blocks),
    ...getRecentHistoryMessages(text, conversation, answered),
    { role: 'user', content: buildRoleplayUserContent(text, image) },
  ];
}
