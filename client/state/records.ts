/** The types of the user's data, as it is stored. */

/** A persona. */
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

/** A provider of chat models, speech output, speech input, embedding or rerank. Its key is in `settings.chatProviderKeys`. */
export interface ProviderProfile {
  id: string;
  name: string;
  /** Chat: the wire format. Others: the id of the preset that it was made from. */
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

/** A model of a chat provider. */
export interface ChatModelPair {
  providerId: string;
  model: string;
}

/** An operation that the model asks for, in the same shape for all wire formats. */
export interface ToolCall {
  id: string;
  name: string;
  args: Record<string, unknown>;
  /** The model sent invalid arguments: the call must not run. */
  badArgs: boolean;
  /** The arguments as the model sent them, to be sent back unchanged. JSON or empty. */
  raw: string;
}

export interface ChatMessage {
  id: string;
  role: 'user' | 'ai' | 'tool';
  text: string;
  /** The local time of day, for display only. */
  timestamp: string;
  /** Sent to the model, but not shown. */
  hidden?: boolean;
  /** User: the attached picture, small enough to keep. */
  imageDataUrl?: string;
  /** User: the picture's file name, for screen readers. */
  imageName?: string;
  /** User: the picture in full size, for the request. Never stored. */
  imageRequestDataUrl?: string;
  /** User: the steps that led to the reply. */
  turnTrace?: unknown;
  /** Persona: the reply in Japanese, for speech output. */
  voiceJp?: string;
  toolCalls?: ToolCall[];
  /** Persona: the reply is incomplete. */
  cutOff?: boolean;
  /** Tool: the id of the call that this is the result of. */
  toolCallId?: string;
  /** Results of operations: whether others have written the text. Missing where that isn't certain. */
  foreign?: boolean;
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
  /** Overrides the default model. */
  modelPair?: ChatModelPair | null;
  /** The card of its persona; empty for the current card. */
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
  /** The sort key. */
  order?: number;
  isUnfiled?: boolean;
}

export interface Favorite {
  id: string;
  type: 'message' | 'quote';
  text: string;
  createdAt?: string;
  /** Quotes: the day on which it was saved, at most one for each day. */
  quoteDate?: string;
  source?: string;
  /** Messages: the original. */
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
  /** The persona's notes about the user, written by the model. */
  impression: string;
}
