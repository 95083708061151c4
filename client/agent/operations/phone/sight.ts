/** What a screen shows just before a step touches it. */
import type { App } from './apps.ts';
import type { ScreenItem } from './screen/nodes.ts';

export interface Sight {
  /** The app in front; null when the phone doesn't say. Of the second display it never does. */
  front: App | null;
  /** Reads all that stands there, at the first call alone: that takes a phone some time. */
  items(): Promise<readonly ScreenItem[]>;
}
