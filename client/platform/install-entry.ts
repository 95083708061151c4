/** The header's button that installs the page as an app with a window of its own, in place of the browser's prompt. */
import { runtimeFacts } from './runtime.ts';

/** What the browser hands over for a later moment. It opens its dialog once. */
interface InstallPromptEvent extends Event {
  prompt(): Promise<unknown>;
}

declare global {
  interface WindowEventMap {
    beforeinstallprompt: InstallPromptEvent;
  }
  interface Navigator {
    /** Safari's own mark of a page opened from the home screen. */
    readonly standalone?: boolean;
  }
}

export function startInstallEntry(page: Window & typeof globalThis) {
  const button = page.document.getElementById('headerInstallBtn');
  let deferredPrompt: InstallPromptEvent | null = null;

  function withdraw() {
    deferredPrompt = null;
    button?.classList.add('hidden');
  }

  page.addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault();
    deferredPrompt = event;
    if (!isStandalone(page)) button?.classList.remove('hidden');
  });
  page.addEventListener('appinstalled', withdraw);
  button?.addEventListener('click', async () => {
    const prompt = deferredPrompt;
    withdraw();
    try {
      await prompt?.prompt();
    } catch (error) {
      console.debug('[pwa] 安装提示失败：', error);
    }
  });

  registerWorker(page.navigator);
}

function isStandalone(page: Window): boolean {
  return (
    page.matchMedia('(display-mode: standalone), (display-mode: minimal-ui)').matches ||
    page.navigator.standalone === true
  );
}

/** Over plain HTTP from another device there is no service worker, and no installing either. */
function registerWorker(navigator: Navigator) {
  try {
    navigator.serviceWorker
      ?.register('/sw.js', { scope: '/' })
      .catch((error) => console.debug('[pwa] Service Worker 注册失败（不影响使用）：', error));
  } catch (error) {
    console.debug('[pwa] Service Worker 不可用：', error);
  }
}

if (runtimeFacts.canInstallAsApp) startInstallEntry(window);
