/** The shape of the bubbles and the glow behind the page, as the person wants them. */
import { port } from '../base/port.ts';
import { whenChangedElsewhere } from '../platform/multi-device-sync.ts';
import { Store } from '../platform/store/index.ts';

const BUBBLE_KEY = 'ostrel_rd_bubble';
const TEXTURE_KEY = 'ostrel_rd_texture';

export const displayChanged = port<[]>('[Theme] 显示偏好没有生效:');

export const bubbleShape = () => Store.getItem(BUBBLE_KEY) || 'round';
export const backgroundGlow = () => Store.getItem(TEXTURE_KEY) || 'on';

export function chooseBubbleShape(shape: string) {
  Store.setItem(BUBBLE_KEY, shape);
  displayChanged.call();
}

export function chooseBackgroundGlow(isOn: boolean) {
  Store.setItem(TEXTURE_KEY, isOn ? 'on' : 'off');
  displayChanged.call();
}

whenChangedElsewhere([BUBBLE_KEY, TEXTURE_KEY], () => displayChanged.call());
