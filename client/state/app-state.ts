import { DEFAULT_CHARACTER_CARD } from './persona/default-card.ts';
import type { CardEntry, CharacterCard, Conversation, ConversationCategory, Favorite, UserProfile } from './records.ts';
import { freshSettings, type Settings } from './settings/defaults.ts';

/** "error" stays after a failed recording or turn, until the next thing happens. */
export type VoiceState = 'idle' | 'listening' | 'thinking' | 'error';

export interface AppState {
  voiceState: VoiceState;
  settings: Settings;
  /** The content of the current entry of `characterCards`. */
  characterCard: CharacterCard;
  characterCards: CardEntry[];
  currentCardId: string;
  conversations: Conversation[];
  currentConversationId: string | null;
  categories: ConversationCategory[];
  /** Where a new conversation is filed. */
  activeCategoryId: string | null;
  favorites: Favorite[];

  // At most one of these pages covers the conversation.
  notesMode: boolean;
  diaryMode: boolean;
  memoryPageMode: boolean;

  diaryFilterConvId: string;
  memoryFilterConvId: string;
  notesTab: 'message' | 'quote';
  selectedFavoriteId: string | null;
  /** By folder; a folder without an entry is open, "__unfiled__" stands for what lies in none. */
  catModalExpanded: Record<string, boolean>;
  thinkingMessageId: string | null;
  /** The persona's memory, none until the server has given it. Its form belongs to the memory. */
  memoryCore: object | null;
  memorySummaryRunning: boolean;
  userProfile: UserProfile;
  userImpressionRunning: boolean;
  announcement: { title: string; content: string; version: string } | null;

  _extTab: 'ext-mod' | 'ext-skill' | 'ext-mcp';
  _visionHintShown: boolean;
  /** The model that was asked last refuses pictures. */
  _agentImageUnsupported: boolean;
  _agentImageUnsupportedShown: boolean;
  _agentNarrationStreak: number;
}

/**
 * What the page holds in memory: one record for all modules and plug-ins. Loaders replace
 * whole values, so read them from here each time instead of keeping them.
 */
export const state: AppState = {
  voiceState: 'idle',
  settings: freshSettings(),
  characterCard: { ...DEFAULT_CHARACTER_CARD },
  characterCards: [],
  currentCardId: '',
  conversations: [],
  currentConversationId: null,
  categories: [],
  activeCategoryId: null,
  favorites: [],
  notesMode: false,
  diaryMode: false,
  memoryPageMode: false,
  diaryFilterConvId: '',
  memoryFilterConvId: '',
  notesTab: 'message',
  selectedFavoriteId: null,
  catModalExpanded: {},
  thinkingMessageId: null,
  memoryCore: null,
  memorySummaryRunning: false,
  userProfile: { name: '', avatar: '', impression: '' },
  userImpressionRunning: false,
  announcement: null,
  _extTab: 'ext-mod',
  _visionHintShown: false,
  _agentImageUnsupported: false,
  _agentImageUnsupportedShown: false,
  _agentNarrationStreak: 0,
};

/** The conversation on screen, or null. */
export function getCurrentConversation(): Conversation | null {
  return findConversation(state.currentConversationId);
}

export function findConversation(id: string | null): Conversation | null {
  return state.conversations.find((conversation) => conversation.id === id) ?? null;
}
