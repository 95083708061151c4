/*
 * Plays the browser's part towards the install button: it sends the events that offer and confirm
 * an installation, and watches the button and the prompt. The module under test is loaded once, so
 * its listeners, the kept offer and the button's visibility carry over from one test to the next.
 */
import { afterEach, expect, test, vi } from 'vitest';

const register = vi.fn(async () => {});
Object.assign(navigator, { serviceWorker: { register } });
await import('./install-button.ts');

afterEach(() => void vi.restoreAllMocks());

const button = document.getElementById('headerInstallBtn')!;
const isShown = () => !button.classList.contains('hidden');

/** The browser offers to install the page. */
function offer(prompt = vi.fn(async () => {})) {
  const event = Object.assign(new Event('beforeinstallprompt', { cancelable: true }), { prompt });
  window.dispatchEvent(event);
  return { prompt, event };
}

test('the button replaces the browser’s prompt, once for each offer', () => {
  expect(register).toHaveBeenCalledWith('/sw.js', { scope: '/' });
  expect(isShown()).toBe(false);
  const { prompt, event } = offer();
  expect(event.defaultPrevented).toBe(true);
  expect(isShown()).toBe(true);
  button.click();
  // The first click has already given up the offer before waiting for the dialog, so this one
  // finds none.
  button.click();
  expect(prompt).toHaveBeenCalledTimes(1);
  expect(isShown()).toBe(false);
  offer();
  expect(isShown()).toBe(true);
});

test('once the app is installed, the button is gone', () => {
  const { prompt } = offer();
  window.dispatchEvent(new Event('appinstalled'));
  button.click();
  expect(isShown()).toBe(false);
  expect(prompt).not.toHaveBeenCalled();
});

test('an installed window never shows the button', () => {
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList);
  // The button is still hidden from the test before, and this offer must not reveal it.
  offer();
  expect(isShown()).toBe(false);
});

test('a failing dialog is only logged', async () => {
  const debug = vi.spyOn(console, 'debug').mockImplementation(() => {});
  const reason = new Error('no');
  offer(vi.fn(async () => Promise.reject(reason)));
  button.click();
  // `click` doesn't wait for the async handler, so the log entry arrives later.
  await vi.waitFor(() => expect(debug).toHaveBeenCalledWith('[pwa] 安装提示失败：', reason));
});
