/** The window in which a plug-in shows its own settings, one plug-in at a time. */
import { saveForPlugin, watchPluginSettings } from '../../../settings/save.ts';
import { closablePanel } from '../../../ui/overlay.ts';
import { guardMod, guardModAsync } from '../faults.ts';
import { defineSlot, type Mounted, type SlotContext, type SlotSpec } from './slots.ts';

interface SettingsOpener {
  open?(): unknown;
  close?(): unknown;
}

declare global {
  /** By plug-in, a function that opens its settings. Older plug-ins open each other's settings with it. */
  var __modSettingsOpeners: Record<string, () => unknown> | undefined;
}

const settingsOpeners = new Map<string, SettingsOpener>();

export const settingsOpenerIds = (): string[] => [...settingsOpeners.keys()];
export const hasModSettings = (id: string): boolean => typeof settingsOpeners.get(String(id))?.open === 'function';

export function registerSettingsOpener(id: string, opener: SettingsOpener = {}) {
  const key = String(id ?? '');
  if (!key) return;
  settingsOpeners.set(key, opener);
  globalThis.__modSettingsOpeners ??= {};
  if (typeof opener.open === 'function') globalThis.__modSettingsOpeners[key] = opener.open;
}

export function unregisterSettingsOpener(id: string) {
  settingsOpeners.delete(String(id));
  delete globalThis.__modSettingsOpeners?.[String(id)];
}

function call(id: string, step: 'open' | 'close', where: string): boolean {
  const opener = settingsOpeners.get(String(id));
  if (typeof opener?.[step] !== 'function') return false;
  return guardMod(String(id), where, () => (opener[step]!(), true), false);
}

/** Opens a plug-in's settings. False when it has no such window, or fails to open it. */
export const openModSettings = (id: string): boolean => call(id, 'open', '打开设置窗');
export const closeModSettings = (id: string): boolean => call(id, 'close', '关闭设置窗');

const overlay = document.getElementById('modSettingsOverlay')!;
const body = document.getElementById('modSettingsBody')!;

export function defineSettingsWindow() {
  watchPluginSettings(overlay);
  // However the window is closed, the plug-in may save first.
  const panel = closablePanel(overlay, document.getElementById('modSettingsClose')!, () => {
    if (!closeModSettings(overlay.dataset.modSettingsId ?? '')) panel.close();
  });
  defineSlot('settings.modal', {
    spec: {
      required: ['id', 'render'],
      types: { label: 'string', title: 'string', render: 'function', onOpen: 'function', onClose: 'function' },
    },
    mount: (spec, context) => mountPane(spec, context, panel),
  });
}

/** Adds the settings of a plug-in to the window. Plug-ins clear the box that they draw into, so each has a pane of its own. */
function mountPane(
  spec: SlotSpec,
  { modId, log }: SlotContext,
  panel: { open(): void; close(): void },
): Mounted | null {
  const id = String(spec.id).trim();
  if (settingsOpeners.has(id)) {
    log('error', `已经有「${id}」这个设置窗了，本次注册被忽略`);
    return null;
  }
  const pane = document.createElement('div');
  pane.className = 'mod-settings-pane hidden';
  pane.dataset.modSettingsPane = id;
  body.append(pane);
  let isDrawn = false;
  const isShown = () => overlay.dataset.modSettingsId === id;

  function open() {
    const shown = overlay.dataset.modSettingsId;
    // The plug-in that was shown until now has something to save, too.
    if (shown !== undefined && shown !== id) closeModSettings(shown);
    if (!isDrawn) void guardModAsync(modId, '插件设置窗渲染', () => spec.render(pane));
    isDrawn = true;
    for (const each of body.children) each.classList.toggle('hidden', each !== pane);
    document.getElementById('modSettingsTitle')!.textContent = `${spec.title || spec.label || id} · 设置`;
    overlay.dataset.modSettingsId = id;
    panel.open();
    void guardModAsync(modId, '设置窗打开回调', () => spec.onOpen?.(pane));
  }

  function close() {
    if (!isShown()) return;
    delete overlay.dataset.modSettingsId;
    void guardModAsync(modId, '设置窗关闭回调', () => spec.onClose?.());
    saveForPlugin();
    panel.close();
  }

  registerSettingsOpener(id, { open, close });
  return {
    el: null,
    dispose() {
      close();
      unregisterSettingsOpener(id);
      pane.remove();
    },
  };
}
