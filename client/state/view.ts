/**
 * What the person is looking at: one record and one signal, `changes.view`. Whoever leads them
 * somewhere says so here; classes, title, rail and side panel follow.
 */
import { Store } from '../platform/store/index.ts';
import { EXT_FLOAT_MQ, isNarrow } from '../ui/layout.ts';
import { findConversation, state } from './app-state.ts';
import { changes } from './changes.ts';
import { OPEN_CONVERSATION_KEY } from './conversations.ts';
import { writeStored } from './stored.ts';

interface View {
  /** What fills the main area as long as no page covers it. */
  chat: 'home' | 'conversation';
  page: 'notes' | 'diary' | 'memory' | null;
  /** What lies above the main area. Dialogs that ask and go don't count. */
  overlay: 'settings' | 'achievements' | 'categories' | 'market' | null;
  /** Counts how often a conversation was opened, since each time it begins at its end. */
  opened: number;
  readonly narrow: boolean;
}

const current: View = {
  chat: 'home',
  page: null,
  overlay: null,
  opened: 0,
  get narrow() {
    return isNarrow();
  },
};

export const view: Readonly<View> = current;

/** Also its shape is part of the view. */
export function watchWidth() {
  matchMedia(EXT_FLOAT_MQ).addEventListener('change', () => changes.view.call());
}

function show(change: Partial<View>) {
  Object.assign(current, change);
  // Plug-ins read these.
  state.notesMode = current.page === 'notes';
  state.diaryMode = current.page === 'diary';
  state.memoryPageMode = current.page === 'memory';
  changes.view.call();
}

export const showInitialState = () => show({ chat: 'home', page: null, overlay: null });

/** Opens a conversation at its end, also when it is open already. */
export function switchConversation(id: string) {
  if (!findConversation(id)) return;
  setCurrentConversation(id);
  show({ chat: 'conversation', page: null, overlay: null, opened: current.opened + 1 });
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

export const enterPage = (page: NonNullable<View['page']>) => show({ page, overlay: null });
export const leavePage = () => show({ page: null, overlay: null });

/** The wide pages that cover the main area and take the header's title. */
export const coveringPage = () => (current.overlay === 'categories' ? null : current.overlay);

export const openOverlay = (overlay: NonNullable<View['overlay']>) => show({ overlay });
export const closeOverlay = () => show({ overlay: null });

/** Tells whoever draws a layer when it comes and when it goes. */
export function whenOverlay(name: NonNullable<View['overlay']>, opened: () => void, closed: () => void) {
  let wasOpen = false;
  changes.view.add(() => {
    const isOpen = current.overlay === name;
    if (isOpen === wasOpen) return;
    wasOpen = isOpen;
    if (isOpen) opened();
    else closed();
  });
}
