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
  /** The user has changed what an update of the default persona's prompt once added: no start adds it again. */
  keepsPrompt?: true;
}

/**
 * A provider of chat models, speech output, speech input, embedding or rerank. The keys are in
 * `settings.chatProviderKeys`.
 */
export interface ProviderProfile {
  id: string;
  name: string;
  /** The wire format of a chat provider, or the id of the preset that any other was made from. */
  apiFormat: string;
  baseUrl: string;
  model: string;
  /** Every model that a chat provider is known to offer. */
  models?: string[];
  /** The models of a chat provider that the user ticked for use. */
  selectedModels?: string[];
  voice?: string;
  voiceDesignPrompt?: string;
}

/** A chat model, by its provider and its name. */
export interface ChatModelPair {
  providerId: string;
  model: string;
}

/** An operation that the model asks for, in the same shape for all wire formats. */
export interface ToolCall {
  id: string;
  name: string;
  args: Record<string, unknown>;
  /** Whether the model sent invalid arguments. Such a call must not run. */
  badArgs: boolean;
  /** The arguments as the model sent them, to be sent back unchanged. JSON or empty. */
  raw: string;
  /** The call as it stood in the reply's text, if it did: there, the persona may only have quoted it. */
  written?: string;
}

/** What a model thought before its reply. Only the service that it came from may read it again. */
export interface Thoughts {
  /** The service's host. */
  service: string;
  text: string;
}

export interface ChatMessage {
  id: string;
  role: 'user' | 'ai' | 'tool';
  text: string;
  /** The local time of day, for display only. */
  timestamp: string;
  /** When a reminder came, in milliseconds: its id tells when it was due. */
  remindedAt?: number;
  /** Whether only the model sees the message, and not the user. */
  hidden?: boolean;
  /** The attached picture of a user message, small enough to keep. */
  imageDataUrl?: string;
  /** The picture's file name, for screen readers. */
  imageName?: string;
  /** What the vision model saw in the picture. Only models read it. */
  imageDescription?: string;
  /** The steps that led to the reply, on the user message. */
  turnTrace?: unknown;
  /** The persona's reply in Japanese, for speech output. */
  voiceJp?: string;
  toolCalls?: ToolCall[];
  /** Kept where the persona has used tools: some services refuse the conversation without them. */
  thoughts?: Thoughts;
  /** Whether the persona's reply is incomplete, and if so, whether the model declined to go on. */
  cutOff?: boolean | 'declined';
  /** The id of the tool call that this message is the result of. */
  toolCallId?: string;
  /** Whether others have written the text of an operation's result. Missing where that isn't certain. */
  foreign?: boolean;
  /**
   * What the persona may tell others of an operation's result without asking the user: all of it, as of a web page; what
   * isn't private for another reason, as of a page that may repeat what she has told the web; or only its addresses, which
   * she can't have composed. Missing: nothing.
   */
  tellable?: 'all' | 'rest' | 'addresses';
}

/** What the persona does for the user. It stays where her page has ended before she was done. */
export interface TaskUnderWay {
  /** The user's message that she is at work on. */
  messageId: string;
  /** The page on which she works; empty once that has been closed. */
  page: string;
  /** The step under way in words for the user; empty while she thinks. */
  doing: string;
  /** The last steps before it, each with what has come of it. */
  done: readonly string[];
}

export interface Conversation {
  id: string;
  /** The messages, oldest first. */
  messages: ChatMessage[];
  title?: string;
  categoryId?: string | null;
  isPinned?: boolean;
  isStarred?: boolean;
  createdAt?: string;
  updatedAt?: string;
  /** The id of the user's last message that a summary has read. */
  summarisedTo?: string;
  underWay?: TaskUnderWay;
  /** The conversation's own model, in place of the default one. */
  modelPair?: ChatModelPair | null;
  /** The id of the conversation's own card; empty for the current card. */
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
  /** The day on which a quote was saved. There is at most one for each day. */
  quoteDate?: string;
  source?: string;
  /** The conversation that a favourite message comes from. */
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
