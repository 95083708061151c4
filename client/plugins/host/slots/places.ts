/** The slots in the page's frame: the header, the side panel, the composer, and tabs in the settings. */
import { switchSettingsTab } from '../../../settings/frame/tabs.ts';
import { watchPluginSettings } from '../../../settings/save.ts';
import { byId } from '../../../ui/elements.ts';
import { draw, html, icon, nothing, unsafeHTML } from '../../../ui/template.ts';
import { guardModAsync } from '../faults.ts';
import { addBox, removeBox } from './shared-places.ts';
import { defineSlot, renderShared, type Mounted, type SlotContext, type SlotSpec } from './slots.ts';

/**
 * Registering an entry here runs mountSettingsTab, which adds the button and an empty panel. The
 * plug-in's own render waits until the tab is first opened.
 */
export function defineSettingsTabs() {
  defineSlot('settings.tabs', {
    spec: { required: ['id', 'label', 'render'], types: { label: 'string', title: 'string', render: 'function' } },
    mount: mountSettingsTab,
  });
}

export function defineFrameSlots() {
  defineSlot('header.actions', {
    spec: {
      required: ['id', 'onClick'],
      types: { label: 'string', title: 'string', svg: 'string', onClick: 'function' },
    },
    mount: mountHeaderButton,
  });
  for (const [name, containerId] of [
    ['sidebar.footer', 'sidebarModSlot'],
    ['composer.actions', 'composerModSlot'],
  ] as const)
    defineSlot(name, {
      spec: { required: ['render'], types: { render: 'function', id: 'string', title: 'string' } },
      // The container is looked up when an entry mounts, not when the slot is defined, so it must
      // be in the page by then.
      mount: (spec, context) => mountIn(byId(containerId)!, spec, context),
    });
}

/** The tab that a plug-in has added. */
export const settingsTabOf = (modId: string): string | undefined =>
  [...document.querySelectorAll<HTMLElement>('#settingsTabNav [data-mod]')].find(({ dataset }) => dataset.mod === modId)
    ?.dataset.settingsTab;

function mountSettingsTab({ id, label, title, render }: SlotSpec, { modId, log }: SlotContext): Mounted | null {
  const given = String(id).trim();
  // Both "notes" and "tab-notes" give "tab-notes", so the check below treats them as the same tab.
  const panelId = given.startsWith('tab-') ? given : `tab-${given}`;
  const bar = byId('settingsTabNav')!;
  // The host's own tabs and those of other plug-ins stay what they are.
  if (byId(panelId) || bar.querySelector(`[data-settings-tab="${panelId}"]`)) {
    log('error', `设置里已经有「${panelId}」这个分栏了，本次注册被忽略`);
    // After null the entry stays registered without an element, and registerSlot tries the mount
    // again when the plug-in is next activated.
    return null;
  }
  const button = document.createElement('button');
  Object.assign(button, { type: 'button', className: 'settings-tab-btn', title: title ?? '' });
  // settingsTabOf finds the button by `mod` and returns its `settingsTab`.
  Object.assign(button.dataset, { settingsTab: panelId, mod: modId });
  draw(button, html`${icon('puzzle')}<span class="settings-nav-copy"><strong>${label}</strong></span>`);
  bar.querySelector('.settings-foot')!.before(button);
  const panel = document.createElement('div');
  Object.assign(panel, { id: panelId, className: 'settings-tab-panel' });
  panel.dataset.mod = modId;
  watchPluginSettings(panel);
  byId('settingsContent')!.append(panel);

  // Belongs to this mount: switching the plug-in off and on makes a new panel, which is drawn
  // afresh.
  let isDrawn = false;
  const drawOnce = (event: Event) => {
    if ((event as CustomEvent).detail?.name !== panelId || isDrawn) return;
    // Set before render runs, so reopening the tab during a slow render, or after a failed one,
    // doesn't start a second.
    isDrawn = true;
    void guardModAsync(modId, '设置分栏渲染', () => render(panel));
  };
  document.addEventListener('ostrel:settings-tab', drawOnce);
  return {
    el: button,
    dispose() {
      // If the user is looking at this panel, another tab must take over before it goes, or the
      // settings would show none.
      if (panel.classList.contains('active-panel')) switchSettingsTab('tab-appearance');
      document.removeEventListener('ostrel:settings-tab', drawOnce);
      button.remove();
      panel.remove();
    },
  };
}

function mountHeaderButton({ id, label, title, svg, onClick }: SlotSpec, { modId }: SlotContext): Mounted {
  const button = document.createElement('button');
  const className = label ? 'header-memory-btn btn btn-quiet btn-sm' : 'header-memory-btn btn-icon';
  // With the label "Notes" and no title, the tooltip is "Notes" too.
  Object.assign(button, { type: 'button', id: `mod-header-${modId}-${id}`, className, title: title ?? label ?? '' });
  button.dataset.mod = modId;
  draw(button, html`${svg ? unsafeHTML(svg) : nothing}${label ? html`<span>${label}</span>` : nothing}`);
  button.addEventListener('click', (event) => void guardModAsync(modId, '顶部按钮点击', () => onClick(event)));
  const place = byId('headerModSlot')!;
  const box = addBox(place, modId);
  box.append(button);
  // Removing only the button would leave its box on record in the shared place. removeBox also
  // strikes the box off, so the watcher doesn't put it back.
  return { el: button, dispose: () => removeBox(place, box) };
}

/**
 * Unlike a settings tab, the entry is drawn at once on mounting, into a box of its own within the
 * shared container.
 */
function mountIn(container: HTMLElement, { render }: SlotSpec, { modId, name }: SlotContext): Mounted {
  const { box } = renderShared(container, modId, name, (own) => render(own, { modId }));
  return {
    // Read anew each time, because a plug-in may fill or redraw its box later. It is null while
    // the box has no element.
    get el() {
      return box.firstElementChild;
    },
    dispose: () => removeBox(container, box),
  };
}
