/** Navigation: what the user is looking at. Everything that follows it, such as the title, listens to `changes.view`. */
import { OPEN_CONVERSATION_KEY } from '../../common/protocol/store-keys.ts';
import { EXT_FLOAT_MQ, isNarrow } from '../base/layout.ts';
import { port } from '../base/port.ts';
import { Store } from '../platform/store/index.ts';
import { findConversation, state } from './app-state.ts';
import { changes } from './changes.ts';
import { writeStored } from './stored.ts';

interface Place {
  /**
   * The view in the main area while no page covers it. A draft is an empty conversation view on a narrow page: the
   * first message creates its conversation.
   */
  chat: 'home' | 'draft' | 'conversation';
  page: 'notes' | 'memory' | null;
  /** Full-size layers above the main area, the topmost last. Short dialogs aren't among them. */
  overlays: readonly Overlay[];
}

/** On narrow pages, "mine" leads to all settings. */
type Overlay = 'mine' | 'settings' | 'achievements' | 'categories' | 'market';

/** Which overlays stay open below another one. All others close when it opens. */
const BELOW: Partial<Record<Overlay, readonly Overlay[]>> = { settings: ['mine'], market: ['mine', 'settings'] };

const place: Place = { chat: 'home', page: null, overlays: [] };

export const view = {
  get chat() {
    return place.chat;
  },
  get page() {
    return place.page;
  },
  get overlay() {
    return place.overlays.at(-1) ?? null;
  },
  get mainPart() {
    return place.page ?? place.chat;
  },
  /** The overlay that hides the main area and sets the header's title. The folders' dialog does neither. */
  get cover() {
    return view.overlay === 'categories' ? null : view.overlay;
  },
  get narrow() {
    return isNarrow();
  },
};

/** A conversation or a draft has been opened, perhaps the one that was open already. It then scrolls to its end. */
export const conversationOpened = port<[]>('[View] 打开对话时出错:');

/** Listeners of `changes.view` also lay out for narrow and wide windows. */
export function watchWidth() {
  matchMedia(EXT_FLOAT_MQ).addEventListener('change', () => changePlace(view.narrow ? {} : widePlace()));
}

/** Where a narrow page's user is once the page is wide, which has neither drafts nor "mine". */
const widePlace = (): Partial<Place> => ({
  chat: place.chat === 'draft' ? 'home' : place.chat,
  overlays: place.overlays.filter((overlay) => overlay !== 'mine'),
});

function changePlace(change: Partial<Place>) {
  Object.assign(place, change);
  // Plug-ins read these members of `state`.
  state.notesMode = place.page === 'notes';
  state.memoryPageMode = place.page === 'memory';
  changes.view.call();
}

export const showInitialState = () => changePlace({ chat: 'home', page: null, overlays: [] });

/** Shows the home view and leaves the open conversation. The next start on a wide page still opens it. */
export function showConversationList() {
  state.currentConversationId = null;
  showInitialState();
}

export function openDraft() {
  state.currentConversationId = null;
  changePlace({ chat: 'draft', page: null, overlays: [] });
  conversationOpened.call();
}

export function switchConversation(id: string) {
  if (!findConversation(id)) return;
  setCurrentConversation(id);
  changePlace({ chat: 'conversation', page: null, overlays: [] });
  conversationOpened.call();
}

export function setCurrentConversation(id: string) {
  state.currentConversationId = id;
  writeStored(OPEN_CONVERSATION_KEY, id);
}

/** Goes home after the open conversation was deleted. A page that covers it stays open. */
export function leaveConversation() {
  // After a backup was restored on another device, the store may name another conversation.
  if (Store.getItem(OPEN_CONVERSATION_KEY) === state.currentConversationId) Store.removeItem(OPEN_CONVERSATION_KEY);
  state.currentConversationId = null;
  changePlace({ chat: 'home' });
}

export const enterPage = (page: NonNullable<Place['page']>) => changePlace({ page, overlays: [] });
export const leavePage = () => changePlace({ page: null, overlays: [] });

/** Opens an overlay above those that stay open below it. */
export const openOverlay = (overlay: Overlay) =>
  changePlace({ overlays: [...place.overlays.filter((other) => BELOW[overlay]?.includes(other)), overlay] });

/** Closes the topmost overlay, and shows what lies below it. */
export const closeOverlay = () => changePlace({ overlays: place.overlays.slice(0, -1) });

/** Whether an overlay is open, perhaps below another one. */
export const isOverlayOpen = (overlay: Overlay) => place.overlays.includes(overlay);

/** Calls `opened` and `closed` when the overlay opens and closes. */
export function whenOverlay(name: Overlay, opened: () => void, closed?: () => void) {
  let wasOpen = false;
  changes.view.add(() => {
    const isOpen = isOverlayOpen(name);
    if (isOpen === wasOpen) return;
    wasOpen = isOpen;
    if (isOpen) opened();
    else closed?.();
  });
}
