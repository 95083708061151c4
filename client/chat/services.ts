/** What the chat needs from the subsystems above it. */
import { port } from '../base/port.ts';
import { service } from '../base/service.ts';
import type { ChatTarget, FunctionTool, ReplyInfo } from '../providers/types.ts';
import type { ChatMessage, Conversation, ToolCall } from '../state/records.ts';

export interface SpeechService {
  /**
   * Speaks a message. The message's player shows the progress and any failure. `onStart` is called with the first
   * sound. Resolves when the voice is over, and never rejects.
   */
  speakMessage(message: ChatMessage, conversationId: string, onStart?: () => void): Promise<void>;
  stopActiveVoicePlayback(): void;
  /** Resolves once no voice is heard or on its way. A paused one isn't. */
  untilSilent(): Promise<void>;
}

/** What memories are looked up for. */
export interface RecallQuery {
  text: string;
  /** The conversation whose model ranks the memories if no other is set. */
  conversation: Conversation | null;
}

export interface MemoryService {
  /** Fills the caches that the synchronous functions below read. */
  prefetchMemoryVectorRecall(query: RecallQuery): Promise<unknown>;
  formatRoleplayMemoryForPrompt(query: RecallQuery): string;
  formatMemoryForPrompt(diaryDays: number): string;
  getRelatedMemories(query: RecallQuery): { date: string; content: string }[];
  /** The user's name, if they have told it; else empty. */
  rememberedUserName(): string;
  /** The names of the personas of whom the memory may tell, beside the one who speaks. */
  otherPersonas(conversation: Conversation | null): string[];
  requestMemorySummary(conversationId: string): Promise<{ ok: boolean }>;
  /** Deletes the diary of these conversations. Never rejects. */
  forgetConversations(ids: ReadonlySet<string>): Promise<void>;
}

/** Identifies a turn. */
export interface TurnKey {
  conversationId: string;
  /** The id of the user's message. */
  messageId: string;
}

/** The turn that a prompt is built for. */
export interface PromptTurn {
  /** The user's words. */
  text: string;
  conversation: Conversation | null;
  /** The model that the prompt is for. */
  model: ChatTarget;
  /** Whether it can call tools, as far as is known. If not, it needs tags. */
  canCallTools: boolean;
}

/** The places in the prompt that the agent fills. The layouts decide which of them appear, and in which order. */
export type AgentPromptPlace =
  | 'phone'
  /** A notice that the user has switched off operations on the computer. */
  | 'computerOff'
  /** A notice that there is no computer to operate. */
  | 'computerAbsent'
  | 'capabilities'
  /** The rules for using tools. */
  | 'conduct'
  | 'manuals'
  | 'command';

export interface AgentToolOptions {
  tools?: FunctionTool[];
  replyInfo?: ReplyInfo;
  /** A screenshot of the phone. With `directImage`, the main model gets the picture itself. */
  imageDataUrls?: readonly string[];
  directImage?: boolean;
}

/** What a reply asks for, by tool calls or else by tags. */
export interface ReplyActions {
  /** The reply's text with its tags. */
  taggedText: string;
  toolCalls: ToolCall[];
}

export interface AgentService {
  agentToolOptions(): AgentToolOptions | null;
  /** The agent's texts for one place of the prompt; there may be none. */
  promptTexts(place: AgentPromptPlace, turn: PromptTurn): string[];
  /** Whether an operation, such as `web_search`, exists at all, whatever the settings allow. */
  hasOperation(name: string): boolean;
  /** Finds out what the prompt says of this device, if that isn't known yet. */
  learnAboutDevice(): Promise<unknown>;
  /**
   * Call this when the user has written again: what the persona still does for their previous message gets no further
   * step.
   */
  resetAgentContinueBudget(turn: TurnKey): void;
  maybeAutoExpression(text: string): boolean;
  /** Whether she is doing something. */
  isWorking(): boolean;
  /** Does what the persona's reply asks for, once it is part of the conversation. */
  carryOut(turn: TurnKey, actions: ReplyActions): void;
}

/** The plug-in that shows the persona. Any member may be missing. */
interface Live2dService {
  isOpen?(): boolean;
  isVoiceMuted?(): boolean;
  /** Begins and ends the video call. */
  open?(): void;
  close?(): void;
  setExpression?(name: string): void;
  /** Shows the expression, movements and the like that a reply's tags ask for. */
  drivePresentation?(taggedText: string): void;
  speakStart?(): void;
  speakEnd?(): void;
}

export interface PluginHost {
  /** The service that a ready plug-in offers under this name. */
  service(name: string): object | null;
  /** Whether any plug-in listens to this event of the bus. */
  hasListeners(event: string): boolean;
  /** Sends an event to the plug-ins. Never throws. */
  emit(event: string, detail: unknown): void;
  /** The texts that plug-ins add to every prompt. */
  promptHints(): string[];
}

export const speech = service<SpeechService>();
export const memory = service<MemoryService>();
export const agent = service<AgentService>();
export const pluginHost = service<PluginHost>();

/** The plug-in that shows the persona; null when none is ready. */
export function live2dService(): Live2dService | null {
  try {
    return pluginHost.current?.service('live2d') ?? null;
  } catch (error) {
    console.warn('[Mod] 查找插件服务失败:', error);
    return null;
  }
}

/** A message to the user beside the reply. */
export interface ChatNotice {
  title: string;
  message: string;
  /** Whether the user can solve the problem by choosing another model to look at pictures. */
  isAboutVision?: boolean;
}

/** A notice is to be shown. The chat itself opens no dialogs. */
export const chatNotice = port<[ChatNotice]>('[Chat] 提示没有显示:');
