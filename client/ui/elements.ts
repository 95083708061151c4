/**
 * The page's fixed elements, looked up once. A key is the element's id, but for the few renamed
 * ones. An element that the page lacks is null, and whoever wants it goes without.
 */
const IDS = [
  // Home view and conversation view
  'initialState', 'statusText', 'conversationHistory', 'textInput', 'inputBar',
  // Home composer
  'initialTextInput', 'initialSendBtn', 'initialComposerMoreBtn', 'initialComposerMoreMenu', 'initialComposerImageBtn',
  'initialComposerImagePreview', 'initialComposerMemoryBtn', 'initialComposerMemoryStatus', 'initialComposerPromptBtn',
  // Conversation composer
  'conversationSendBtn', 'composerMoreBtn', 'composerMoreMenu', 'composerImageBtn', 'composerImagePreview',
  'composerImageInput', 'composerMemoryBtn', 'composerMemoryStatus', 'composerPromptBtn',
  // Settings panel and header
  'settingsPanel', 'settingsOverlay', 'chatHeader', 'closeSettings',
  // Sidebar, rail and header buttons
  'sidebar', 'mobileSidebarClose', 'sidebarOverlay', 'showSidebar', 'newConversationBtn', 'newCategoryBtn',
  'sidebarSearchInput', 'sidebarSearchClear', 'folderList', 'notesBtn', 'notesBadge', 'manageCategoriesBtn', 'railChatBtn',
  'railMemoryBtn', 'railSettingsBtn', 'headerSettingsBtn', 'railProfileBtn', 'currentConversationTitle', 'rdModelLabel',
  // Floating microphone
  'floatingMic', 'floatingVoiceTitle', 'floatingVoiceHint', 'floatingMicBtn', 'floatingPulse1', 'floatingPulse2',
  'floatingEndBtn', 'floatingCancelBtn',
  // Favourites, diary and memory pages
  'notesPage', 'diaryPage', 'diaryGrid', 'diaryEmpty', 'diaryCount', 'exitDiaryBtn', 'memoryPage', 'memoryBody', 'memoryEmpty',
  'memoryCount', 'memoryTierSettingsBtn', 'memoryViewTiers', 'memoryViewDiary', 'exitMemoryBtn', 'exitNotesBtn', 'notesSearch',
  'notesCount', 'notesEmpty', 'notesGrid',
  // Favourite detail
  'favoriteDetail', 'notesOverlay', 'favoriteDetailCard', 'detailTypeBadge', 'detailRole', 'detailTimestamp', 'detailText',
  'detailContextSection', 'detailConvTitle', 'detailClose', 'detailJumpBtn', 'detailRemoveBtn',
  // Daily quote
  'quoteText', 'quoteSource', 'quoteFavBtn',
  // Announcement button and panel
  'announceBtn', 'announceStatusDot', 'announcePanel', 'announceList', 'announcePanelClose',
  // Folder-management dialog
  'categoriesModalOverlay', 'categoriesModalList', 'categoriesModalClose', 'categoriesModalNew', 'categoriesBatchBar',
  'catSelectedCount', 'catSelectAllBtn', 'catInvertBtn', 'catMoveSelect', 'catDeleteSelectedBtn',
  // Move-conversation dialog
  'conversationMoveOverlay', 'conversationMoveList', 'conversationMoveClose', 'conversationMoveCancel',
  // Shared modal
  'customModal', 'customModalTitle', 'customModalMessage', 'customModalInput', 'customModalPlainInput', 'customModalEditor',
  'customModalGutter', 'customModalPresets', 'customModalActions', 'customModalCancelBtn', 'customModalAltBtn',
  'customModalExtraBtn', 'customModalConfirmBtn',
  // First-run notice
  'announcementOverlay', 'announcementTitle', 'announcementContent', 'announcementConfirmBtn',
  // Remote announcement
  'serverAnnounceOverlay', 'serverAnnounceTitle', 'serverAnnounceContent', 'serverAnnounceAction', 'serverAnnounceClose',
  // Per-conversation settings dialog
  'conversationPromptOverlay', 'conversationCardSelect', 'conversationModelSelect', 'conversationWorldInput',
  'conversationCharacterInput', 'conversationPromptCount', 'conversationPromptError', 'conversationPromptCancelBtn',
  'conversationPromptSaveBtn', 'conversationBotAvatarBtn', 'conversationBotAvatarInput', 'conversationBotAvatarClear',
  'conversationBotNameInput',
  // Conversation tuning settings
  'settingThinkingEffort', 'thinkingModeHint', 'settingThirdPerson', 'settingOptTemperature', 'settingOptTemperatureOn',
  'settingOptTemperatureValue', 'settingOptTopP', 'settingOptTopPOn', 'settingOptTopPValue',
  // Web search settings
  'settingTavilyEnabled', 'settingSearchProvider', 'searchProviderHint', 'searchKeyLabel', 'searchKeyHint',
  'settingTavilyApiKey', 'settingTavilyMaxResults', 'settingTavilySearchDepth', 'tavilyFields', 'tavilyHint', 'testTavilyBtn',
  'searchCustomFields', 'settingSearchCustomEndpoint', 'settingSearchCustomAuth', 'settingSearchCustomAuthHeader',
  'settingSearchCustomHeaderRow', 'settingSearchCustomBody', 'settingSearchCustomResultsPath',
  // Speech settings
  'minimaxTtsFields', 'mimoTtsFields', 'openaiTtsFields', 'dashscopeTtsFields', 'settingTtsSpeed', 'ttsSpeedLabel',
  'settingTtsVolume', 'ttsVolumeLabel', 'dashscopeAsrFields',
  // Memory settings and header memory button
  'settingMemoryEvery', 'memoryEveryMinus', 'memoryEveryPlus', 'memoryNowBtn', 'memoryBtn', 'memoryStatusDot',
] as const;

const RENAMED: Partial<Record<(typeof IDS)[number], string>> = {
  notesBtn: 'railNotesBtn',
  manageCategoriesBtn: 'railCategoriesBtn',
  announceBtn: 'headerAnnounceBtn',
  memoryBtn: 'headerMemoryBtn',
  settingSearchCustomHeaderRow: 'searchCustomHeaderRow',
};

type ElementKey = (typeof IDS)[number] | 'initialEndBtn' | 'initialCancelBtn';

const find = (key: (typeof IDS)[number]) => globalThis.document?.getElementById(RENAMED[key] ?? key) ?? null;

export const elements = Object.freeze({
  ...Object.fromEntries(IDS.map((key) => [key, find(key)])),
  // Plug-ins may ask for these two; no page has them.
  initialEndBtn: null,
  initialCancelBtn: null,
}) as Readonly<Record<ElementKey, HTMLElement | null>>;
