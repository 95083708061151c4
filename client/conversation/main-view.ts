/** What fills the main area. Whoever leads the person somewhere says so here; the views follow. */
import { port } from '../base/port.ts';
import { findConversation, state } from '../state/app-state.ts';
import { writeStored } from '../state/stored.ts';

export type MainView = 'home' | 'conversation';

let current: MainView = 'home';

export const viewChanged = port<[]>('[View] 切换画面时出错:');

export const currentView = () => current;

export function showInitialState() {
  current = 'home';
  viewChanged.call();
}

/** Opens a conversation at its end, also when it is open already. */
export function switchConversation(id: string) {
  if (!findConversation(id)) return;
  state.currentConversationId = id;
  writeStored('ostrel_open_current_conv', id);
  current = 'conversation';
  viewChanged.call();
}
