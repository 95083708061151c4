/** The records that a person owns, in the form in which they are stored. */

/** Who the persona is. */
export interface CharacterCard {
  name: string;
  title: string;
  worldSetting: string;
  characterPrompt: string;
  greeting: string;
}

export interface CardEntry extends CharacterCard {
  id: string;
}

/** A configured service of any kind: chat, speech output, speech input, embedding, rerank. Its key lies in the key map under `id`. */
export interface ProviderProfile {
  id: string;
  name: string;
  /** Chat: the wire format. Else the template that the entry was made from. */
  apiFormat: string;
  baseUrl: string;
  model: string;
  /** Chat: every model that the service is known to offer. */
  models?: string[];
  /** Chat: the models that the user ticked for use. */
  selectedModels?: string[];
  voice?: string;
  voiceDesignPrompt?: string;
}

/** Points to one model of one chat provider. */
export interface ChatModelPair {
  providerId: string;
  model: string;
}

export interface McpServerConfig {
  id: string;
  name: string;
  url: string;
  command: string;
  args: string[];
  env: Record<string, string>;
  cwd: string;
  headers: Record<string, string>;
  enabled: boolean;
}

/** One call of a tool by the model, the same for all wire formats. */
export interface ToolCall {
  id: string;
  name: string;
  args: Record<string, unknown>;
  /** The arguments aren't a JSON object; the call must not run. */
  badArgs: boolean;
  /** The arguments as the model sent them: JSON text or empty. They go back to it unchanged. */
  raw: string;
}

export interface ChatMessage {
  id: string;
  role: 'user' | 'ai' | 'tool';
  text: string;
  /** The local time of day, for display only. */
  timestamp: string;
  /** Goes to the model and is never drawn. */
  hidden?: boolean;
  /** User: the attached picture, small enough to keep. */
  imageDataUrl?: string;
  /** User: the picture's file name, read out where it can't be seen. */
  imageName?: string;
  /** User: the picture in full size. Lives as long as the turn and is never stored. */
  imageRequestDataUrl?: string;
  /** User: what happened behind the reply. Its form belongs to the conversation screen. */
  turnTrace?: unknown;
  /** Persona: the Japanese script that is spoken for this reply. */
  voiceJp?: string;
  toolCalls?: ToolCall[];
  /** Persona: the reply ended before it was whole. */
  cutOff?: boolean;
  /** Tool: the call that this result answers. */
  toolCallId?: string;
}

export interface Conversation {
  id: string;
  /** Oldest first. */
  messages: ChatMessage[];
  title?: string;
  categoryId?: string | null;
  isPinned?: boolean;
  isStarred?: boolean;
  createdAt?: string;
  updatedAt?: string;
  /** The conversation's own model; none follows the default. */
  modelPair?: ChatModelPair | null;
  /** The bound persona card; empty follows the current one. */
  cardId?: string;
  worldSetting?: string;
  characterPrompt?: string;
  botName?: string;
  botAvatar?: string;
}

/** A folder of conversations. */
export interface ConversationCategory {
  id: string;
  name?: string;
  /** Folders are listed by this number. */
  order?: number;
  isUnfiled?: boolean;
}

export interface Favorite {
  id: string;
  type: 'message' | 'quote';
  text: string;
  createdAt?: string;
  /** Quotes: the day it was kept; a day has at most one. */
  quoteDate?: string;
  source?: string;
  /** Messages: where it was said. */
  conversationId?: string;
  messageId?: string;
  role?: ChatMessage['role'];
  timestamp?: string;
  voiceJp?: string;
}

export interface UserProfile {
  /** What the persona calls the user. */
  name: string;
  avatar: string;
  /** What the persona has noted about the user; only the persona writes it. */
  impression: string;
}
