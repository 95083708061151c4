/** The announcements below the header's bell, and the bells' mark for those that the user hasn't read. */
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { closeLayer, openLayer } from '../../ui/layers.ts';
import { giveFocusBack } from '../../ui/overlay.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import {
  announcements,
  announcementsLoaded,
  announceUnread,
  hasEnded,
  hasStarted,
  markAnnounceRead,
  unreadChanged,
} from './announcements.ts';
import type { Announcement } from './feed.ts';

const panel = elements.announcePanel!;
/** The header has a bell for wide pages and one for narrow pages. */
const bells = [elements.announceBtn!, document.getElementById('mobileAnnounceBtn')!];

const layer = { element: panel, leave: closeAnnouncePanel, takesEscape: true };

const isOpen = () => !panel.classList.contains('hidden');
let focusedBefore: Element | null = null;
let openedAt = 0;

export function startAnnouncePanel() {
  controls.announcements.provide(() => (isOpen() ? closeAnnouncePanel() : openAnnouncePanel()));
  announcementsLoaded.add(() => isOpen() && renderAnnounceList(announceUnread()));
  unreadChanged.add(syncAnnounceBadge);
  elements.announcePanelClose!.addEventListener('click', closeAnnouncePanel);
  document.addEventListener('click', ({ target, timeStamp }) => {
    // The click that has just opened the panel arrives here, too.
    if (isOpen() && timeStamp > openedAt && !panel.contains(target as Node)) closeAnnouncePanel();
  });
}

/**
 * Opens the panel. What the user sees there counts as read from now on, and is still marked as new until the panel
 * opens again.
 */
export function openAnnouncePanel() {
  const unread = announceUnread();
  renderAnnounceList(unread);
  markAnnounceRead(unread.map(({ id }) => id));
  if (!isOpen()) focusedBefore = document.activeElement;
  openedAt = performance.now();
  panel.classList.remove('hidden');
  openLayer(layer);
  // The latest is at the top.
  panel.scrollTop = 0;
  for (const bell of bells) bell.ariaExpanded = 'true';
  panel.focus();
}

export function closeAnnouncePanel() {
  const hadFocus = panel.contains(document.activeElement);
  panel.classList.add('hidden');
  closeLayer(layer);
  for (const bell of bells) bell.ariaExpanded = 'false';
  if (hadFocus) giveFocusBack(focusedBefore);
}

function syncAnnounceBadge() {
  const { length } = announceUnread();
  elements.announceBtn!.classList.toggle('is-running', length > 0);
  for (const bell of bells) {
    bell.querySelector('.dot')!.classList.toggle('hidden', length === 0);
    bell.title = bell.ariaLabel = length > 0 ? `公告（${length} 条未读）` : '公告';
  }
}

function renderAnnounceList(fresh: readonly Announcement[]) {
  const all = announcements();
  const items = all?.filter(hasStarted).sort(latestFirst) ?? [];
  const note = all ? '暂时还没有公告。' : '正在读取公告…';
  draw(
    elements.announceList!,
    items.length > 0
      ? items.map((item) => announceItem(item, fresh.includes(item)))
      : html`<p class="announce-empty">${note}</p>`,
  );
}

/** Sorts announcements by time, with those that are over at the end. */
const latestFirst = (a: Announcement, b: Announcement) =>
  Number(hasEnded(a)) - Number(hasEnded(b)) || b.start.localeCompare(a.start);

const announceItem = (item: Announcement, isNew: boolean) =>
  html`<article class="announce-item">
    <div class="announce-item-top">
      ${isNew ? html`<span class="announce-item-dot" role="img" aria-label="新"></span>` : nothing}
      <h3 class="announce-item-title">${item.title}</h3>
      <span class="announce-item-meta">${windowText(item)}</span>
    </div>
    <p class="announce-item-body">${item.content}</p>
    ${
      item.action === 'market'
        ? html`<button type="button" class="announce-item-act hit" @click=${goToMarket}>去插件市场看看</button>`
        : nothing
    }
  </article>`;

function windowText(item: Announcement): string {
  if (hasEnded(item)) return '已结束';
  return [...new Set([item.start, item.end])].filter(Boolean).join(' ~ ');
}

function goToMarket() {
  closeAnnouncePanel();
  controls.market.press();
}
