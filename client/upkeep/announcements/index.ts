/** The makers' news. */
import {
  announcements,
  announceUnread,
  forgetReadAnnouncements,
  loadAnnouncements,
  readAnnounceIds,
} from './announcements.ts';
import { openServerAnnouncement, startAnnounceDialog } from './dialog.ts';
import { announceSourceUrls } from './feed.ts';
import { closeAnnouncePanel, openAnnouncePanel, startAnnouncePanel } from './panel.ts';

export const OstrelAnnounce = {
  sources: announceSourceUrls,
  // A copy, so that callers can't change the loaded list; empty until the first load has ended.
  list: () => [...(announcements() ?? [])],
  unread: () => announceUnread().map(({ id }) => id),
  // The first in the feed's order, not the latest.
  pick: () => announceUnread()[0] ?? null,
  reload: loadAnnouncements,
  openPanel: openAnnouncePanel,
  closePanel: closeAnnouncePanel,
  show: openServerAnnouncement,
  readIds: readAnnounceIds,
  reset: forgetReadAnnouncements,
};

export function startAnnouncements() {
  startAnnouncePanel();
  startAnnounceDialog();
  // Comes last, so that the panel already listens when the load ends. Nothing waits for it, and a
  // feed that can't be read just gives no news.
  void loadAnnouncements();
}
