/** What becomes of a press on a button whose screen or service starts only after the first frame. */
import { RELOAD } from '../../platform/edition.ts';
import { state } from '../../state/app-state.ts';
import { view } from '../../state/view.ts';
import { showCustomConfirm, showToast } from '../../ui/dialogs.ts';

/** These buttons. All others work from the first frame on: `test/start.journey.test.ts` presses each. */
const LATER = `.sidebar-rail-btn, [data-mobile-nav], #mobileMoreBtn, #headerSettingsBtn, #headerAnnounceBtn,
  #mobileAnnounceBtn, #headerMemoryBtn, #composerMemoryBtn, #initialComposerMemoryBtn, .mic-btn, .ai-voice-player,
  [data-hub], #memoryPage button`;

/** How long the page may take before the user is told. */
const SLOW_MS = 5000;
const NOTICE_MS = 10_000;

const openPlace = () => `${view.chat} ${state.currentConversationId}`;

/** Keeps presses on these buttons until the page is whole, and then carries them out. */
export function keepPresses(whole: Promise<unknown>) {
  /** The pressed buttons, and where the user was then. */
  const kept = new Map<HTMLElement, string>();
  let explain = () => {};
  let hideNotice = () => {};
  const slow = setTimeout(() => {
    const text = `页面还没有加载完整，设置、记忆和插件现在打不开，她也不能回复。可以再等等，或者${RELOAD}。`;
    explain = () => (hideNotice = showToast(text, { kind: 'warn', duration: NOTICE_MS }));
    explain();
  }, SLOW_MS);

  const keep = (press: MouseEvent) => {
    const button = (press.target as Partial<Element>).closest?.<HTMLElement>(LATER);
    if (!button) return;
    press.preventDefault();
    press.stopImmediatePropagation();
    // Who presses again has seen nothing happen, and means the same.
    kept.delete(button);
    kept.set(button, openPlace());
    explain();
  };
  addEventListener('click', keep, { capture: true });

  const carryOut = () => {
    removeEventListener('click', keep, { capture: true });
    // The others would lead away from a conversation or a dialog that the user has opened since.
    const meant = [...kept].filter(([button, place]) => place === openPlace() && !button.closest('[inert]'));
    for (const [button] of meant) button.click();
  };
  const fail = (error: unknown) => {
    console.error('[Init] 页面没有加载完整', error);
    explain = offerReload;
    explain();
  };
  whole
    .finally(() => {
      clearTimeout(slow);
      hideNotice();
    })
    .then(carryOut, fail);
}

async function offerReload() {
  const options = { confirmText: '重新加载' };
  if (await showCustomConfirm('设置、记忆和插件现在打不开。', '页面没有加载完整', options)) location.reload();
}
