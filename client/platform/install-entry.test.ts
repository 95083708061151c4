/*
 * Drives `startInstallEntry` against a fake page made of plain event targets, so that each test
 * has its own button, listeners and remembered offer. The tests play the browser by dispatching
 * events, then look at the `hidden` class and at the calls of the prompt.
 */
import { expect, test, vi } from 'vitest';
import { startInstallEntry } from './install-entry.ts';

function openPage({ standalone = false } = {}) {
  const classes = new Set(['hidden']);
  const button = Object.assign(new EventTarget(), {
    classList: { add: (name: string) => classes.add(name), remove: (name: string) => classes.delete(name) },
  });
  const register = vi.fn(async () => {});
  const page = Object.assign(new EventTarget(), {
    document: { getElementById: (id: string) => (id === 'headerInstallBtn' ? button : null) },
    // Gives one answer for every query. The fake navigator has no `standalone`, so this alone
    // decides whether the page counts as a window of its own.
    matchMedia: () => ({ matches: standalone }),
    navigator: { serviceWorker: { register } },
  });
  startInstallEntry(page as unknown as Window & typeof globalThis);
  return {
    register,
    shown: () => !classes.has('hidden'),
    click: () => button.dispatchEvent(new Event('click')),
    installed: () => page.dispatchEvent(new Event('appinstalled')),
    /** The browser offers to install. */
    offer(prompt = vi.fn(async () => {})) {
      // Without `cancelable`, `preventDefault` would have no effect and `defaultPrevented` would
      // stay false.
      const event = Object.assign(new Event('beforeinstallprompt', { cancelable: true }), { prompt });
      page.dispatchEvent(event);
      return { prompt, event };
    },
  };
}

test('the button stands in for the browser’s prompt, once for each offer', () => {
  const page = openPage();
  expect(page.register).toHaveBeenCalledWith('/sw.js', { scope: '/' });
  expect(page.shown()).toBe(false);
  const { prompt, event } = page.offer();
  expect(event.defaultPrevented).toBe(true);
  expect(page.shown()).toBe(true);
  page.click();
  // The first click forgets the offer before it awaits the dialog, so this one finds null and
  // opens nothing.
  page.click();
  expect(prompt).toHaveBeenCalledTimes(1);
  expect(page.shown()).toBe(false);
  page.offer();
  expect(page.shown()).toBe(true);
});

test('an installed app offers nothing more', () => {
  const page = openPage();
  const { prompt } = page.offer();
  page.installed();
  // Dispatched although the button is hidden: installing must also drop the offer, not just hide
  // its button.
  page.click();
  expect(page.shown()).toBe(false);
  expect(prompt).not.toHaveBeenCalled();
});

test('a window of its own never shows the button', () => {
  const page = openPage({ standalone: true });
  page.offer();
  expect(page.shown()).toBe(false);
  expect(page.register).toHaveBeenCalled();
});

test('a failing dialog is a matter for the log only', async () => {
  const debug = vi.spyOn(console, 'debug').mockImplementation(() => {});
  const page = openPage();
  const reason = new Error('no');
  page.offer(vi.fn(async () => Promise.reject(reason)));
  page.click();
  // The click handler catches the rejection only after `click` has returned, hence the wait.
  await vi.waitFor(() => expect(debug).toHaveBeenCalledWith('[pwa] 安装提示失败：', reason));
  debug.mockRestore();
});
