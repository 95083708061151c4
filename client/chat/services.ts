/** The subsystems above the chat, as far as the chat needs them. */
import { port } from '../base/port.ts';
import { service } from '../base/service.ts';
import type { ChatTarget, FunctionTool, ReplyInfo } from '../providers/types.ts';
import type { ChatMessage, Conversation, ToolCall } from '../state/records.ts';

export interface SpeechService {
  /**
   * Speaks a message. Its player shows how that goes, and why it fails. `onStart` comes with the first
   * sound. Resolves when the voice is over, and never rejects.
   */
  speakMessage(message: ChatMessage, conversationId: string, onStart?: () => void): Promise<void>;
  stopActiveVoicePlayback(): void;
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

/** Names a turn. */
export interface TurnKey {
  conversationId: string;
  /** The user's message. */
  messageId: string;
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

/** The plug-in that shows the persona. Any member may be missing. */
interface Live2dService {
  isOpen?(): boolean;
  isVoiceMuted?(): boolean;
  /** Begins and ends the video call. */
  open?(): void;
  close?(): void;
  setExpression?(name: string): void;
  /** Shows what the tags of a reply say. */
  drivePresentation?(taggedText: string): void;
  speakStart?(): void;
  speakEnd?(): void;
}

export interface PluginHost {
  /** What a ready plug-in offers under this name. */
  service(name: string): object | null;
  /** Whether any plug-in listens to this event of the bus. */
  hasListeners(event: string): boolean;
  /** Never throws. */
  emit(event: string, detail: unknown): void;
  /** The texts that plug-ins add to every prompt. */
  promptHints(): string[];
}

export const speech = service<SpeechService>();
export const memory = service<MemoryService>();
export const agent = service<AgentService>();
export const pluginHost = service<PluginHost>();

/** Null when no ready plug-in shows the persona. */
export function live2dService(): Live2dService | null {
  try {
    return pluginHost.current?.service('live2d') ?? null;
  } catch (error) {
    console.warn('[Mod] 查找插件服务失败:', error);
    return null;
  }
}

/** Something that the user should know besides the reply. */
export interface ChatNotice {
  title: string;
  message: string;
  /** The user can choose another model to look at pictures. */
  isAboutVision?: boolean;
}

/** The chat opens no dialogs; a screen shows its notices. */
export const chatNotice = port<[ChatNotice]>('[Chat] 提示没有显示:');
