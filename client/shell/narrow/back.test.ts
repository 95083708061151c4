/*
 * Drives the back key against the real view, layers and dialogs, and checks what each press
 * closes. Every way out comes from waysBack, so its length tells how much is open. The tests share
 * one page and count from an empty home view, so each has to close what it has opened.
 */
import { expect, test, vi } from 'vitest';
import { watchOwnPanels } from '../../plugins/host/own-panels.ts';
import { enterPage, openDraft, view } from '../../state/view.ts';
import { showCustomConfirm, showCustomModal } from '../../ui/dialogs.ts';
import { openLayers } from '../../ui/layers.ts';
import { painted } from '../../ui/motion.ts';
import { closablePanel } from '../../ui/overlay.ts';
import { openPopup } from '../../ui/popup.ts';
import { handleSystemBack, waysBack } from './back.ts';

watchOwnPanels();
/**
 * Waits, because a panel shown by a mere change of the page is noticed only a little later.
 */
const opened = (count: number) => vi.waitFor(() => expect(waysBack()).toHaveLength(count));

test('the back key leaves one thing after the other, and the app with two presses in a row', async () => {
  openDraft();
  enterPage('memory');
  const settings = closablePanel(
    document.getElementById('settingsOverlay')!,
    document.getElementById('closeSettings')!,
  );
  settings.open();
  const answer = showCustomConfirm('雨停了吗？', '确认', { isAskedFor: true });
  // The four are the draft, the memory page, the settings and the question. The first press
  // answers the question with false.
  await opened(4);
  expect(handleSystemBack()).toBe(true);
  expect(await answer).toBe(false);

  const menu = document.getElementById('contextMenu')!;
  // Empty methods let openPopup run where the page's elements have no popover support.
  menu.showPopover ??= menu.hidePopover ??= () => {};
  openPopup(menu, document.getElementById('mobileMoreBtn')!);
  const left = [];
  for (let press = 0; press < 4; press += 1) {
    expect(handleSystemBack()).toBe(true);
    left.push([openLayers().length, view.page, view.chat].join());
  }
  // Each press takes one thing: the menu, the settings, the page, then the draft.
  expect(left).toEqual(['1,memory,draft', '0,memory,draft', '0,,draft', '0,,home']);

  const clock = vi.spyOn(performance, 'now').mockReturnValue(10_000);
  const pressAt = (time: number) => (clock.mockReturnValue(time), handleSystemBack());
  // The second press comes 2001 ms after the first, so it only warns anew. The third comes 1999 ms
  // after that warning and leaves; it also clears the warning, so the fourth warns again.
  expect([pressAt(10_000), pressAt(12_001), pressAt(14_000), pressAt(14_100)]).toEqual([true, true, false, true]);
  expect(document.getElementById('storeSaveAlert')!.textContent).toBe('再按一次返回键退出');
  openDraft();
  // The warning of 14 100 is still fresh, but the press that leaves the draft clears it. So 14 300
  // has to warn again before 14 400 may leave.
  expect([pressAt(14_200), pressAt(14_300), pressAt(14_400)]).toEqual([true, true, false]);
});

test('a dialog without buttons stays, whatever goes back', async () => {
  const done = new AbortController();
  const answer = showCustomModal({ message: '正在导入', showCancel: false, confirmText: '', signal: done.signal });
  await opened(1);
  // A layer that stays still uses up the press: both return true, and neither reaches the warning
  // at home.
  expect([handleSystemBack(), handleSystemBack(), waysBack().length]).toEqual([true, true, 1]);
  done.abort();
  await answer;
});

// The last column is the label of the element that gets the click. It is empty when the click
// lands on the panel itself.
test.each<[string, string, string]>([
  ['its close button', '<button aria-label="关闭面板"></button><button aria-label="返回"></button>', '关闭面板'],
  ['a click beside it, if the button is hidden', '<button aria-label="关闭" style="display: none"></button>', ''],
  ['a click beside it, if the button is disabled', '<button aria-label="取消" disabled></button>', ''],
  ['a click beside it, if it has no button', '<button>好</button>', ''],
])('a panel that a plug-in shows by itself is left by %s', async (_, content, pressed) => {
  const panel = document.createElement('div');
  panel.className = 'modal-overlay hidden';
  panel.innerHTML = content;
  const clicked = vi.fn<(on: Element) => void>((on) => {
    expect(on.getAttribute('aria-label') ?? '').toBe(pressed);
    panel.classList.add('hidden');
  });
  panel.addEventListener('click', ({ target }) => clicked(target as Element));
  document.body.append(panel);
  // The second round shows that a panel hidden by its class is found again when it reappears.
  for (let time = 1; time <= 2; time += 1) {
    panel.classList.remove('hidden');
    await opened(1);
    expect([handleSystemBack(), clicked.mock.calls.length]).toEqual([true, time]);
    await opened(0);
  }
  panel.classList.remove('hidden');
  await opened(1);
  // Removed while still shown, the panel must not leave a layer behind.
  panel.remove();
  await opened(0);
});

test('a panel of a plug-in is found in whatever part of the page it appears, and counts once', async () => {
  const part = document.createElement('div');
  document.body.append(part);
  await painted();
  part.innerHTML = '<div class="modal-overlay"><button aria-label="关闭"></button></div>';
  await opened(1);
  // This is how plug-ins bring a panel to the front.
  document.body.append(part.firstChild!);
  // One layer is open already, so the next check alone would pass before the move is noticed.
  await painted();
  await opened(1);
  const panel = document.body.lastElementChild!;
  // Without its class the element stays on the page but no longer counts as a panel.
  panel.className = '';
  await opened(0);
  panel.className = 'modal-overlay';
  await opened(1);
  panel.remove();
  await opened(0);
});
