/** Gathers what the prompt of one role-play call is made of. */
import { isSafeComposerImageDataUrl } from '../../base/image-data.ts';
import { HAS_COMPUTER } from '../../platform/edition.ts';
import { toolsAllowedFor } from '../../providers/chat/terms.ts';
import { chatSettingsOf } from '../../providers/models/pairs.ts';
import type { ChatTarget } from '../../providers/types.ts';
import { agentAccessDisabled } from '../../state/agent-access.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { effectiveCardForConversation } from '../../state/cards/binding.ts';
import type { CharacterCard, ChatMessage, Conversation } from '../../state/records.ts';
import { agent, type AgentPromptPlace, live2dService, memory, pluginHost, type PromptTurn } from '../services.ts';
import type { LeftOut } from '../withheld.ts';
import type { EarlierPictures } from './pictures.ts';
import { hostActionTagGuide, type SearchWay } from './texts.ts';
import { buildUserProfileSystemMessage, userName } from './user-texts.ts';

type PromptPlace = AgentPromptPlace | 'pluginHints';

export interface PromptOptions {
  /** The model that is asked; by default the one that answers in the conversation. */
  model?: ChatTarget;
  /** Whether that model can call tools; by default as its service has answered so far. */
  canCallTools?: boolean;
  /** The user's words, when the text is a notice of the system. The memory and the agent look for these words. */
  request?: string;
  /** The conversation of the turn; by default the current one. */
  conversation?: Conversation | null;
  /** The message that is being answered; by default the last one. */
  answered?: ChatMessage;
  /** What the prompt does without, because the model's service has refused it. */
  leftOut?: LeftOut;
  /** Whether the dialogue has only the last messages, since the model has little room. */
  isBrief?: boolean;
  /** The picture to show with the text; a long one in parts. */
  imageDataUrls?: readonly string[];
  /** The user's pictures that are still in sight from earlier messages. */
  earlierPictures?: EarlierPictures;
  /** Whether the reply should contain a Japanese script to be spoken. */
  includeVoiceJp?: boolean;
  /** Whether the reply is the narration that a two-stage reply begins with. */
  thirdPerson?: boolean;
}

/** Everything in a prompt except the memory, which each layout takes in its own form. */
export interface PromptInputs {
  /** The text to answer: the user's words, or a notice of the system. */
  text: string;
  conversation: Conversation | null;
  answered?: ChatMessage;
  isBrief: boolean;
  leftOut?: LeftOut;
  card: CharacterCard;
  /** The user's profile; may be empty. */
  profile: string;
  /** What the prompt calls the user. */
  user: string;
  /** The names of the other personas of whom the memory may tell. */
  others: readonly string[];
  /** The picture's parts as data URLs; none without a picture. */
  images: readonly string[];
  earlierPictures: EarlierPictures;
  thinking: boolean;
  includeVoiceJp: boolean;
  thirdPerson: boolean;
  now: Date;
  /** Explains the tags for reminders and for the app's functions; empty without an agent to carry them out. */
  actionGuide: string;
  /** Whether tags can move the persona's picture. */
  hasPresentation: boolean;
  search: SearchWay;
  /** Whether the persona can operate a computer. In the phone app, she operates the phone. */
  hasComputer: boolean;
  /** Whether the user has switched off all operations. */
  computerOff: boolean;
  /** The texts of the agent or of the plug-ins for one place of the prompt. */
  ask(place: PromptPlace): string[];
}

export function gatherInputs(
  text: string,
  {
    model,
    canCallTools,
    request = text,
    conversation = getCurrentConversation(),
    answered,
    leftOut,
    isBrief = false,
    imageDataUrls = [],
    earlierPictures = new Map(),
    includeVoiceJp = false,
    thirdPerson = false,
  }: PromptOptions,
): PromptInputs {
  const target = model ?? chatSettingsOf(conversation);
  const hasTools = canCallTools ?? toolsAllowedFor(target.baseUrl, target.model);
  return {
    text,
    conversation,
    answered,
    isBrief,
    leftOut,
    card: effectiveCardForConversation(conversation),
    profile: buildUserProfileSystemMessage(),
    user: userName(),
    others: memory.current?.otherPersonas(conversation) ?? [],
    images: imageDataUrls.filter(isSafeComposerImageDataUrl),
    earlierPictures,
    thinking: state.settings.thinkingMode,
    includeVoiceJp,
    thirdPerson,
    now: new Date(),
    actionGuide: actionGuide(),
    hasPresentation: agent.current !== null && live2dService() !== null,
    search: searchWay(hasTools),
    hasComputer: HAS_COMPUTER,
    computerOff: agentAccessDisabled(),
    ask: (place) => askPlace(place, { text: request, conversation, model: target, canCallTools: hasTools }),
  };
}

function searchWay(canCallTools: boolean): SearchWay {
  if (!agent.current?.hasOperation('recall_search')) return 'none';
  return canCallTools ? 'tool' : 'tag';
}

export function actionGuide(): string {
  if (!agent.current) return '';
  const calls = live2dService() ? ['打开视频通话', '结束通话'] : [];
  const memory = agent.current.hasOperation('app_memory') ? ['整理记忆'] : [];
  return hostActionTagGuide([...calls, ...memory]);
}

/** The texts for one place of the prompt. A failure here must not keep the prompt from being built. */
function askPlace(place: PromptPlace, turn: PromptTurn): string[] {
  try {
    const texts = place === 'pluginHints' ? pluginHost.current?.promptHints() : agent.current?.promptTexts(place, turn);
    return (texts ?? []).map((text) => text.trim()).filter(Boolean);
  } catch (error) {
    console.warn(`[Prompt] 提示词里的 ${place} 没能写上:`, error);
    return [];
  }
}
