import { emptyMemoryCore, type MemoryCore } from '../../common/memory.ts';
import { DEFAULT_CHARACTER_CARD } from './cards/default-card.ts';
import { changes } from './changes.ts';
import type { CardEntry, CharacterCard, Conversation, ConversationCategory, Favorite, UserProfile } from './records.ts';
import { freshSettings, type Settings } from './settings/defaults.ts';

export interface AppState {
  settings: Settings;
  /** The content of the current card of `characterCards`. */
  characterCard: CharacterCard;
  characterCards: CardEntry[];
  currentCardId: string;
  conversations: Conversation[];
  currentConversationId: string | null;
  categories: ConversationCategory[];
  /** The folder for new conversations. No screen selects one yet. */
  activeCategoryId: string | null;
  favorites: Favorite[];
  userProfile: UserProfile;
  /** What the persona remembers. Empty until the server has sent it. */
  memoryCore: MemoryCore;
  /** The notice that a new user reads first. */
  announcement: { title: string; content: string; version: string } | null;

  // Which page covers the conversation, at most one. `view` sets them, for plug-ins to read.
  notesMode: boolean;
  memoryPageMode: boolean;

  notesTab: 'message' | 'quote';
  /** The favourite that is open on the page of notes. */
  selectedFavoriteId: string | null;
  /** The conversation that the memory page shows. */
  memoryFilterConvId: string;
  /** Whether a folder is expanded, by its id, "__unfiled__" for conversations without a folder. A folder that is missing here is expanded. */
  catModalExpanded: Record<string, boolean>;
  /** The tab that was last open in the settings' extensions. */
  _extTab: 'ext-mod' | 'ext-skill' | 'ext-mcp';

  /**
   * Whether the user speaks, or the persona thinks. "error" stays after a failed recording or turn, until the next one
   * starts.
   */
  voiceState: 'idle' | 'listening' | 'thinking' | 'error';
  /** The user message that is being answered. */
  thinkingMessageId: string | null;

  // Locks: a second request is refused while the first is running.
  memorySummaryRunning: boolean;
  userImpressionRunning: boolean;

  // Each alert about pictures is shown once, until the page is reloaded.
  _visionHintShown: boolean;
  _agentImageUnsupportedShown: boolean;
}

/**
 * The page's data in memory, shared by all modules and plug-ins. Loaders replace whole values,
 * so read them from here each time: a reference that you keep goes stale.
 */
export const state: AppState = {
  settings: freshSettings(),
  characterCard: { ...DEFAULT_CHARACTER_CARD },
  characterCards: [],
  currentCardId: '',
  conversations: [],
  currentConversationId: null,
  categories: [],
  activeCategoryId: null,
  favorites: [],
  userProfile: { name: '', avatar: '', impression: '' },
  memoryCore: emptyMemoryCore(),
  announcement: null,
  notesMode: false,
  memoryPageMode: false,
  notesTab: 'message',
  selectedFavoriteId: null,
  memoryFilterConvId: '',
  catModalExpanded: {},
  _extTab: 'ext-mod',
  voiceState: 'idle',
  thinkingMessageId: null,
  memorySummaryRunning: false,
  userImpressionRunning: false,
  _visionHintShown: false,
  _agentImageUnsupportedShown: false,
};

export function getCurrentConversation(): Conversation | null {
  return findConversation(state.currentConversationId);
}

export function findConversation(id: string | null): Conversation | null {
  return state.conversations.find((conversation) => conversation.id === id) ?? null;
}

export function setVoiceState(voiceState: AppState['voiceState']) {
  state.voiceState = voiceState;
  changes.voiceState.call();
}
