/** What has been announced, and what of it the user hasn't read yet. */
import { parseJson } from '../../base/json.ts';
import { port } from '../../base/port.ts';
import { localDay } from '../../base/text.ts';
import { whenChangedElsewhere } from '../../platform/multi-device-sync.ts';
import { Store } from '../../platform/store/index.ts';
import { isModEnabled } from '../../plugins/host/switches.ts';
import { writeStored } from '../../state/stored.ts';
import { type Announcement, fetchAnnouncements } from './feed.ts';

const ANNOUNCE_READ_KEY = 'ostrel_announce_read';
const MAX_READ_IDS = 80;

/** The announcements; null until the first load has ended. */
let loaded: readonly Announcement[] | null = null;

export const announcements = () => loaded;

export const announcementsLoaded = port<[]>('[Announce] 公告没有显示:');

/** What `announceUnread` returns may have changed: by new announcements, or because the user has read some. */
export const unreadChanged = port<[]>('[Announce] 未读标记没有更新:');
announcementsLoaded.add(() => unreadChanged.call());
whenChangedElsewhere([ANNOUNCE_READ_KEY], () => unreadChanged.call());

const todayKey = () => localDay(new Date());

export const hasStarted = ({ start }: Announcement) => todayKey() >= start;
export const hasEnded = ({ end }: Announcement) => end !== '' && todayKey() > end;
const isActive = (item: Announcement) => hasStarted(item) && !hasEnded(item);

/** Loads the announcements. When no feed can be read there is simply no news. */
export async function loadAnnouncements() {
  const feed = await fetchAnnouncements().catch(() => []);
  loaded = [...feed, ...localAnnouncement(feed)];
  announcementsLoaded.call();
}

/** Her birthday, unless something else is announced for that day, or the birthday plug-in celebrates it. */
function localAnnouncement(feed: readonly Announcement[]): Announcement[] {
  const [year, day] = [todayKey().slice(0, 4), todayKey().slice(5)];
  if (day !== '10-17' || feed.some(isActive) || isModEnabled({ id: 'birthday', defaultEnabled: false })) return [];
  return [
    {
      id: `local-birthday-${year}`,
      title: '今天好像是特别的日子',
      content: '你可以去插件市场看看。',
      start: '',
      end: '',
      action: 'market',
    },
  ];
}

export function announceUnread(): Announcement[] {
  const read = new Set(readAnnounceIds());
  return (loaded ?? []).filter((item) => isActive(item) && !read.has(item.id));
}

/** The ids of the announcements that the user has read, the oldest first. */
export function readAnnounceIds(): string[] {
  const ids = parseJson(Store.getItem(ANNOUNCE_READ_KEY) ?? '');
  return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [];
}

export function markAnnounceRead(ids: readonly string[]) {
  const read = readAnnounceIds();
  const added = ids.filter((id) => id && !read.includes(id));
  if (added.length > 0) writeReadIds([...read, ...added].slice(-MAX_READ_IDS));
}

export const forgetReadAnnouncements = () => writeReadIds([]);

function writeReadIds(ids: readonly string[]) {
  writeStored(ANNOUNCE_READ_KEY, ids);
  unreadChanged.call();
}
