/** The header's button that installs the page as an app, in place of the browser's own prompt. */
import { OstrelRuntime } from '../../platform/edition.ts';

/** The browser's deferred install prompt. It can be opened once. */
interface InstallPromptEvent extends Event {
  prompt(): Promise<unknown>;
}

declare global {
  interface WindowEventMap {
    beforeinstallprompt: InstallPromptEvent;
  }
}

function startInstallEntry() {
  const button = document.getElementById('headerInstallBtn');
  let deferredPrompt: InstallPromptEvent | null = null;

  function withdraw() {
    deferredPrompt = null;
    button?.classList.add('hidden');
  }

  window.addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault();
    deferredPrompt = event;
    if (!isStandalone()) button?.classList.remove('hidden');
  });
  window.addEventListener('appinstalled', withdraw);
  button?.addEventListener('click', async () => {
    const prompt = deferredPrompt;
    withdraw();
    try {
      await prompt?.prompt();
    } catch (error) {
      console.debug('[pwa] 安装提示失败：', error);
    }
  });

  registerWorker();
}

function isStandalone(): boolean {
  return matchMedia('(display-mode: standalone), (display-mode: minimal-ui)').matches || navigator.standalone === true;
}

/** Registers the service worker. Over HTTP from another device there is none, and the page can't be installed. */
function registerWorker() {
  try {
    navigator.serviceWorker
      ?.register('/sw.js', { scope: '/' })
      .catch((error) => console.debug('[pwa] Service Worker 注册失败（不影响使用）：', error));
  } catch (error) {
    console.debug('[pwa] Service Worker 不可用：', error);
  }
}

// This runs on import, since the browser may offer to install before the page has started.
if (OstrelRuntime.canInstallAsApp) startInstallEntry();
