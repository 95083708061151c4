import { isSafeComposerImageDataUrl } from '../../base/image-data.ts';
import { IS_NATIVE_APP } from '../../platform/runtime.ts';
import { agentAccessDisabled } from '../../state/agent-access.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { effectiveCardForConversation } from '../../state/cards/binding.ts';
import { buildUserProfileSystemMessage } from '../../state/profile/index.ts';
import type { CharacterCard, ChatMessage, Conversation } from '../../state/records.ts';
import { agent, plugins, type AgentPromptPlace, type PromptTurn } from '../services.ts';

export type PromptPlace = AgentPromptPlace | 'pluginHints';

export interface PromptOptions {
  /** The conversation that the turn belongs to; without it the current one. */
  conversation?: Conversation | null;
  /** The message of the conversation that is being answered; without it the last one. */
  answered?: ChatMessage;
  imageDataUrl?: string;
  /** Asks for a Japanese script to be spoken. */
  includeVoiceJp?: boolean;
  /** Asks for the narration that a two-stage reply begins with. */
  thirdPerson?: boolean;
}

/** What a prompt is made of, besides the memory: each structure takes that in its own form. */
export interface PromptInputs {
  /** The user's words of this turn. */
  text: string;
  conversation: Conversation | null;
  answered?: ChatMessage;
  card: CharacterCard;
  /** What the persona knows of the user; may be empty. */
  profile: string;
  /** The picture as a data URL, or empty. */
  image: string;
  thinking: boolean;
  includeVoiceJp: boolean;
  thirdPerson: boolean;
  /** Somebody carries out the tags that the model writes into its reply. */
  tagsWork: boolean;
  /** Somebody carries out the tools that the model calls. */
  toolsWork: boolean;
  /** There is no computer to operate. */
  inPhoneShell: boolean;
  /** The user allows no operations. */
  computerOff: boolean;
  /** The texts of other subsystems for one place. */
  ask(place: PromptPlace): string[];
}

export function gatherInputs(
  text: string,
  {
    conversation = getCurrentConversation(),
    answered,
    imageDataUrl,
    includeVoiceJp = false,
    thirdPerson = false,
  }: PromptOptions,
): PromptInputs {
  return {
    text,
    conversation,
    answered,
    card: effectiveCardForConversation(conversation),
    profile: buildUserProfileSystemMessage(),
    image: isSafeComposerImageDataUrl(imageDataUrl) ? imageDataUrl : '',
    thinking: state.settings.thinkingMode,
    includeVoiceJp,
    thirdPerson,
    tagsWork: agent.current !== null,
    toolsWork: agent.current !== null,
    inPhoneShell: IS_NATIVE_APP,
    computerOff: agentAccessDisabled(),
    ask: (place) => askPlace(place, { text, conversation }),
  };
}

/** Prompts are built without them rather than not at all. */
function askPlace(place: PromptPlace, turn: PromptTurn): string[] {
  try {
    const texts =
      place === 'pluginHints' ? plugins.current?.promptHints(turn) : agent.current?.promptTexts(place, turn);
    return (texts ?? []).map((text) => text.trim()).filter(Boolean);
  } catch (error) {
    console.warn(`[Prompt] 提示词里的 ${place} 没能写上:`, error);
    return [];
  }
}
