/**
 * What the person is looking at: one record and one signal, `changes.view`. Whoever leads them
 * somewhere says so here; classes, title, rail and side panel follow.
 */
import { port } from '../base/port.ts';
import { Store } from '../platform/store/index.ts';
import { EXT_FLOAT_MQ, isNarrow } from '../ui/layout.ts';
import { findConversation, state } from './app-state.ts';
import { changes } from './changes.ts';
import { OPEN_CONVERSATION_KEY } from './conversations.ts';
import { writeStored } from './stored.ts';

interface Place {
  /** What fills the main area as long as no page covers it. */
  chat: 'home' | 'conversation';
  page: 'notes' | 'diary' | 'memory' | null;
  /** What lies above the main area. Dialogs that ask and go don't count. */
  overlay: 'settings' | 'achievements' | 'categories' | 'market' | null;
}

const place: Place = { chat: 'home', page: null, overlay: null };

export const view = {
  get chat() {
    return place.chat;
  },
  get page() {
    return place.page;
  },
  get overlay() {
    return place.overlay;
  },
  /** What is seen in the main area. */
  get mainPart() {
    return place.page ?? place.chat;
  },
  /** The layer that hides the main area and takes the header's title; the folders only lie above it. */
  get cover() {
    return place.overlay === 'categories' ? null : place.overlay;
  },
  get narrow() {
    return isNarrow();
  },
};

/** A conversation begins at its end each time, also when it was open already. */
export const conversationOpened = port<[]>('[View] 打开对话时出错:');

/** A page that becomes narrow is another view. */
export function watchWidth() {
  matchMedia(EXT_FLOAT_MQ).addEventListener('change', () => changes.view.call());
}

function show(change: Partial<Place>) {
  Object.assign(place, change);
  // Plug-ins read these.
  state.notesMode = place.page === 'notes';
  state.diaryMode = place.page === 'diary';
  state.memoryPageMode = place.page === 'memory';
  changes.view.call();
}

export const showInitialState = () => show({ chat: 'home', page: null, overlay: null });

export function switchConversation(id: string) {
  if (!findConversation(id)) return;
  setCurrentConversation(id);
  show({ chat: 'conversation', page: null, overlay: null });
  conversationOpened.call();
}

export function setCurrentConversation(id: string) {
  state.currentConversationId = id;
  writeStored(OPEN_CONVERSATION_KEY, id);
}

/** The open conversation is gone. A page that covers it stays. */
export function leaveConversation() {
  state.currentConversationId = null;
  Store.removeItem(OPEN_CONVERSATION_KEY);
  show({ chat: 'home' });
}

export const enterPage = (page: NonNullable<Place['page']>) => show({ page, overlay: null });
export const leavePage = () => show({ page: null, overlay: null });

export const openOverlay = (overlay: NonNullable<Place['overlay']>) => show({ overlay });
export const closeOverlay = () => show({ overlay: null });

/** Tells whoever draws a layer when it comes and when it goes. */
export function whenOverlay(name: NonNullable<Place['overlay']>, opened: () => void, closed: () => void) {
  let wasOpen = false;
  changes.view.add(() => {
    const isOpen = place.overlay === name;
    if (isOpen === wasOpen) return;
    wasOpen = isOpen;
    if (isOpen) opened();
    else closed();
  });
}
