/** The subsystems above the chat, as the chat needs them. */
import { service } from '../base/service.ts';
import type { ChatMessage, Conversation, ToolCall } from '../state/records.ts';
import type { Settings } from '../state/settings/defaults.ts';
import type { FunctionTool, ReplyInfo } from './types.ts';

export interface SpeakResult {
  /** Stopped, or given up for another playback. */
  cancelled?: boolean;
  empty?: boolean;
  cached?: boolean;
}

export interface SpeechService {
  isTtsConfigured(settings: Settings): boolean;
  /** The message's Japanese script, empty when it holds no kana. */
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

export interface MemoryService {
  /** Looks up what the prompt is going to need; the readers below never wait. */
  prefetchMemoryVectorRecall(text: string): Promise<unknown>;
  formatRoleplayMemoryForPrompt(text: string): string;
  formatMemoryForPrompt(diaryDays: number): string;
  getRelatedMemories(text: string): { date: string; content: string }[];
  requestMemorySummary(conversationId: string): Promise<unknown>;
  /** Reads the memory anew from the server. */
  refreshMemoryCore(): Promise<boolean>;
  saveMemoryCore(): Promise<void>;
  /** On the diary page: shows one conversation's entries, or all again. */
  focusDiaryGroup(conversationId: string): void;
}

/** The turn that a prompt is built for. */
export interface PromptTurn {
  /** The user's words. */
  text: string;
  conversation: Conversation | null;
}

/** Where the agent writes into the prompt. The layouts decide on order, and whether a place is asked at all. */
export type AgentPromptPlace =
  | 'phone'
  /** That the computer is switched off for the persona. */
  | 'computerOff'
  /** That this device has no computer. */
  | 'computerAbsent'
  | 'capabilities'
  /** How to behave with tools. */
  | 'conduct'
  | 'manuals'
  | 'command';

export interface AgentToolOptions {
  tools?: FunctionTool[];
  replyInfo?: ReplyInfo;
  /** A picture of the phone's screen, for the main model itself. */
  imageDataUrl?: string;
  directImage?: boolean;
}

export interface AgentService {
  /** Operations that the persona triggers by tags in its reply. */
  tags: { readonly TAG_NAMES: readonly string[]; strip(text: string): string; drive(text: string): void };
  agentToolOptions(): AgentToolOptions | null;
  /** The texts for one place of the prompt; may be empty. */
  promptTexts(place: AgentPromptPlace, turn: PromptTurn): string[];
  /** Whether anybody carries out this operation, such as `web_search`, whatever the settings allow. */
  hasOperation(name: string): boolean;
  resetAgentContinueBudget(): void;
  /** Lifts a stop that the last user turn left behind. */
  beginBatch(): void;
  maybeAutoExpression(text: string): boolean;
  runToolCalls(calls: ToolCall[], options: { access: string; conversationId: string }): Promise<unknown>;
  maybeNudgeSilentAgentTurn(userText: string, replyText: string): boolean;
  extractAndCreateTasks(text: string): number;
  /** Finds out where the computer's folders lie; the prompt tells the model. */
  detectAgentRoots(): Promise<unknown>;
}

export interface PluginService {
  /** What enabled plug-ins want the model to know. */
  promptHints(turn: PromptTurn): string[];
}

export const speech = service<SpeechService>();
export const memory = service<MemoryService>();
export const agent = service<AgentService>();
export const plugins = service<PluginService>();
