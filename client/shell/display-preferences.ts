/** The shape of the bubbles and the glow behind the page. */
import { whenChangedElsewhere } from '../platform/multi-device-sync.ts';
import { Store } from '../platform/store/index.ts';

const BUBBLE_KEY = 'ostrel_rd_bubble';
const TEXTURE_KEY = 'ostrel_rd_texture';

export function startDisplayPreferences() {
  for (const button of bubbleButtons()) button.addEventListener('click', () => choose(BUBBLE_KEY, button.dataset.rdBubble!));
  textureSwitch()?.addEventListener('click', () => choose(TEXTURE_KEY, document.documentElement.dataset.texture === 'off' ? 'on' : 'off'));
  whenChangedElsewhere([BUBBLE_KEY, TEXTURE_KEY], applyVisualPrefs);
  applyVisualPrefs();
}

const bubbleButtons = () => document.querySelectorAll<HTMLElement>('[data-rd-bubble]');
const textureSwitch = () => document.querySelector<HTMLElement>('[data-rd-texture]');

function choose(key: string, value: string) {
  Store.setItem(key, value);
  applyVisualPrefs();
}

function applyVisualPrefs() {
  const { dataset } = document.documentElement;
  dataset.bubble = Store.getItem(BUBBLE_KEY) || 'round';
  dataset.texture = Store.getItem(TEXTURE_KEY) || 'on';
  for (const button of bubbleButtons()) {
    const isActive = button.dataset.rdBubble === dataset.bubble;
    button.classList.toggle('is-active', isActive);
    button.ariaPressed = String(isActive);
  }
  document.getElementById('bubblePreviewMode')!.textContent = dataset.bubble === 'compact' ? '紧凑' : '圆润';
  const isOn = dataset.texture !== 'off';
  textureSwitch()?.classList.toggle('is-on', isOn);
  textureSwitch()?.setAttribute('aria-checked', String(isOn));
}

/** For plug-ins. */
export const OstrelRdVisual = { apply: applyVisualPrefs };
