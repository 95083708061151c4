/** The subsystems above the chat, as far as the chat needs them. */
import { service } from '../base/service.ts';
import type { ChatMessage, Conversation, ToolCall } from '../state/records.ts';
import type { Settings } from '../state/settings/defaults.ts';
import type { ChatTarget, FunctionTool, ReplyInfo, TurnKey } from './types.ts';

export interface SpeakResult {
  /** Stopped, or replaced by another playback. */
  cancelled?: boolean;
  empty?: boolean;
  cached?: boolean;
}

export interface SpeechService {
  isTtsConfigured(settings: Settings): boolean;
  /** The message's Japanese script; empty when it has none or when it contains no kana. */
  getJapaneseVoiceText(message: ChatMessage): string;
  /** The same, translated first when it is missing. */
  ensureJapaneseVoiceText(message: ChatMessage): Promise<string>;
  buildMessageTtsCacheKey(message: ChatMessage, text: string, conversationId: string): string;
  startVoicePlaybackOnce(
    messageId: string,
    text: string,
    onStart: () => void,
    options: { cacheKey: string; onEnd: () => void },
  ): Promise<SpeakResult>;
  stopActiveVoicePlayback(): Promise<void>;
  /** Puts the sample that comes with the product into the settings, if the user has none. */
  ensureBuiltinMimoCloneSample(): Promise<unknown>;
  isVoiceCancellation(error: unknown): boolean;
  voiceErrorSummary(error: unknown): string;
  markVoicePlaybackStarted(messageId: string, durationSeconds: number): void;
  setVoicePlaybackState(messageId: string, playing: boolean): void;
  setMessageVoiceError(messageId: string, text: string): void;
  clearMessageVoiceError(messageId: string): void;
}

/** The words that memories are looked up for. */
export interface RecallQuery {
  text: string;
  /** Its model ranks them where no other is set. */
  conversation: Conversation | null;
}

export interface MemoryService {
  /** Fills the caches that the synchronous functions below read. */
  prefetchMemoryVectorRecall(query: RecallQuery): Promise<unknown>;
  formatRoleplayMemoryForPrompt(query: RecallQuery): string;
  formatMemoryForPrompt(diaryDays: number): string;
  getRelatedMemories(query: RecallQuery): { date: string; content: string }[];
  requestMemorySummary(conversationId: string): Promise<{ ok: boolean }>;
  /** Deletes the diary of these conversations. Never rejects. */
  forgetConversations(ids: ReadonlySet<string>): Promise<void>;
}

/** The turn that a prompt is built for. */
export interface PromptTurn {
  /** The user's words. */
  text: string;
  conversation: Conversation | null;
  /** The model that the prompt is for. */
  model: ChatTarget;
}

/** The places in the prompt that the agent fills. The layouts decide on their order and on which of them apply. */
export type AgentPromptPlace =
  | 'phone'
  /** Says that the user has switched off operations on the computer. */
  | 'computerOff'
  /** Says that there is no computer to operate. */
  | 'computerAbsent'
  | 'capabilities'
  /** How to behave with tools. */
  | 'conduct'
  | 'manuals'
  | 'command';

export interface AgentToolOptions {
  tools?: FunctionTool[];
  replyInfo?: ReplyInfo;
  /** A screenshot of the phone. `directImage` sends it to the main model itself. */
  imageDataUrl?: string;
  directImage?: boolean;
}

/** What a reply asks for, by tools or else by tags. */
export interface ReplyActions {
  /** The reply with its tags. */
  taggedText: string;
  toolCalls: ToolCall[];
}

export interface AgentService {
  agentToolOptions(): AgentToolOptions | null;
  /** The texts for one place of the prompt; may be empty. */
  promptTexts(place: AgentPromptPlace, turn: PromptTurn): string[];
  /** Whether this operation, such as `web_search`, exists at all, whatever the settings allow. */
  hasOperation(name: string): boolean;
  /** Finds the paths of the computer's folders for the prompt. */
  detectAgentRoots(): Promise<unknown>;
  /** The user has written again: what the persona still does for their previous message gets no further step. */
  resetAgentContinueBudget(turn: TurnKey): void;
  maybeAutoExpression(text: string): boolean;
  /** Does what the persona's reply asks for, once it is part of the conversation. */
  carryOut(turn: TurnKey, actions: ReplyActions): void;
}

export interface PluginService {
  /** The texts that enabled plug-ins add to the prompt. */
  promptHints(turn: PromptTurn): string[];
}

export const speech = service<SpeechService>();
export const memory = service<MemoryService>();
export const agent = service<AgentService>();
export const plugins = service<PluginService>();
