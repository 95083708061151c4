/** One announcement in a dialog of its own. */
import { controls } from '../../ui/controls.ts';
import { isAnsweringUser } from '../../ui/early-presses.ts';
import { elements } from '../../ui/elements.ts';
import { closablePanel, type ClosablePanel } from '../../ui/overlay.ts';
import { tellPlugins } from '../welcome-notice.ts';
import { markAnnounceRead } from './announcements.ts';
import type { Announcement } from './feed.ts';

const overlay = elements.serverAnnounceOverlay!;
/**
 * Set by `startAnnounceDialog`, which must therefore run before an announcement is opened.
 */
let panel: ClosablePanel;
/**
 * Null while no announcement is open, so that closing again neither marks anything as read nor
 * tells the plug-ins a second time.
 */
let shown: Announcement | null = null;

export function startAnnounceDialog() {
  panel = closablePanel(overlay, elements.serverAnnounceClose!, closeServerAnnouncement);
  elements.serverAnnounceAction!.addEventListener('click', () => {
    // Closing comes first, so the announcement is marked as read and the dialog is out of the way
    // when the market opens.
    closeServerAnnouncement();
    controls.market.press();
  });
}

/** Shows an announcement. Returns whether there was one to show. */
export function openServerAnnouncement(announcement?: Announcement | null): boolean {
  if (!announcement) return false;
  shown = announcement;
  elements.serverAnnounceTitle!.textContent = announcement.title;
  elements.serverAnnounceContent!.textContent = announcement.content;
  elements.serverAnnounceAction!.classList.toggle('hidden', announcement.action !== 'market');
  panel.open(isAnsweringUser());
  tellPlugins('announcement-pending');
  return true;
}

function closeServerAnnouncement() {
  if (!shown) return;
  panel.close();
  // Read means closed, not merely opened. The id is needed here, so `shown` is cleared only
  // afterwards.
  markAnnounceRead([shown.id]);
  shown = null;
  tellPlugins('announcement-closed');
}
