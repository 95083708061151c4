/** Going back: the phone's back key and the browser's back gesture close what lies on top, down to the home view. */
import { dismissPanel } from '../../plugins/host/own-panels.ts';
import { state } from '../../state/app-state.ts';
import { leavePage, showConversationList, view } from '../../state/view.ts';
import { showToast } from '../../ui/dialogs.ts';
import { openLayers } from '../../ui/layers.ts';
import { giveFocusBack } from '../../ui/overlay.ts';

/** How long the warning at home holds. Another press within this time leaves the app. */
const EXIT_WINDOW_MS = 2000;

/** The way out of each place and layer above the home view, from bottom to top. */
export const waysBack = (): (() => void)[] => [
  ...(view.chat === 'home' ? [] : [goHome]),
  ...(view.page ? [goToChat] : []),
  ...openLayers().map(({ element, leave }) => leave ?? (() => dismissPanel(element))),
];

/** Leaves what lies on top, which may also ask first or stay. False at home. */
export function goBack(): boolean {
  const leave = waysBack().at(-1);
  leave?.();
  return leave !== undefined;
}

/** Leads from a conversation to the list of all, and gives the focus to its row there. */
export function goHome() {
  const left = state.currentConversationId;
  showConversationList();
  const rows = [...document.querySelectorAll('[data-conv-id]')];
  focusShown(rows.filter((row) => row.getAttribute('data-conv-id') === left));
}

function goToChat() {
  leavePage();
  focusShown([]);
}

/** Moves the focus to the first of these that shows; else to where the user can go on. */
const focusShown = (targets: Element[]) =>
  giveFocusBack(targets.find((target) => target.checkVisibility()) ?? document.querySelector('#mobileNav > .active'));

let warnedAt = -Infinity;

/** Handles a press of the phone's back key. Returns false when the user wants to leave the app. */
export function handleSystemBack(): boolean {
  const now = performance.now();
  const isSecondPress = now - warnedAt <= EXIT_WINDOW_MS;
  warnedAt = -Infinity;
  if (goBack()) return true;
  if (isSecondPress) return false;
  warnedAt = now;
  showToast('再按一次返回键退出', { kind: 'warn', duration: 1800 });
  return true;
}
