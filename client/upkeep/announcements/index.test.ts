/*
 * Runs the announcements as a whole, from a stubbed `fetch` through the stored read ids to the
 * bells, the panel and the dialog. `startAnnouncements` is called once for all tests, because it
 * adds listeners to elements they share. Before each test the clock, the store address and the
 * read ids are set back and the panel is closed. The loaded announcements stay, so a test that
 * depends on them loads its own.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Store } from '../../platform/store/index.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { OstrelAnnounce, startAnnouncements } from './index.ts';

// Only `STORE` is replaced, so that the expected addresses don't depend on the real ones.
vi.mock('../../../common/addresses.ts', async (original) => ({
  ...(await original<object>()),
  STORE: { site: 'https://site.example', cdn: 'https://cdn.example', mirrors: ['', ''] },
}));

/** The feeds by address. All other addresses can't be reached. */
let feeds: Record<string, () => Response>;
const asked: string[] = [];
vi.stubGlobal('fetch', async (url: string) => {
  asked.push(url);
  // A real `fetch` rejects with a `TypeError` too when the network fails, which makes the loader
  // go on to the next address.
  if (!feeds[url]) throw new TypeError('Failed to fetch');
  return feeds[url]();
});

const SITE = 'https://site.example/store/announcements.json';
const CDN = 'https://cdn.example/store/announcements.json';

/**
 * Without dates in `rest`, an item has no limits and is active on every day.
 */
const item = (id: string, rest = {}) => ({ id, title: id, content: `${id}.`, ...rest });
/**
 * Sends 100,000 spaces with each pull and never ends. The third chunk passes the limit of 256 KiB,
 * which is 262,144 bytes.
 */
const endless = () => new ReadableStream({ pull: (body) => body.enqueue(new Uint8Array(1e5).fill(32)) });

async function load(feed: unknown, day = '2026-03-05') {
  vi.setSystemTime(`${day}T12:00:00`);
  feeds = { [SITE]: () => Response.json(feed) };
  await OstrelAnnounce.reload();
}

const bell = elements.announceBtn!;
const narrowBell = document.getElementById('mobileAnnounceBtn')!;
const rows = () => [...elements.announceList!.children].map((row) => row.textContent.replace(/\s+/g, ' ').trim());
const marks = () => elements.announceList!.querySelectorAll('.announce-item-dot').length;

startAnnouncements();

beforeEach(() => {
  // Only `Date` is faked. Real timers go on, so that waiting for a load doesn't depend on a clock
  // that stands still.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-05T12:00') });
  asked.length = 0;
  Store.removeItem('ostrel_market_url');
  OstrelAnnounce.reset();
  OstrelAnnounce.closePanel();
});

test('the first feed that can be read counts, that of the user’s own store before all others', async () => {
  Store.setItem('ostrel_market_url', 'https://mine.example/shop/index.json');
  feeds = {
    [SITE]: () => new Response(endless()),
    [CDN]: () => Response.json({ items: [item(' a '), item(' '), item('b', { title: '' }), null, item('c')] }),
  };
  await OstrelAnnounce.reload();
  // The user's store can't be reached and the site's feed is too long, so the third address is the
  // one that counts. Of its items, ` a ` is trimmed, and those with a blank id, without a title or
  // that are no record are left out.
  expect(asked).toEqual(['https://mine.example/shop/announcements.json', SITE, CDN]);
  expect(OstrelAnnounce.list().map(({ id }) => id)).toEqual(['a', 'c']);

  // Valid JSON without a list is a feed that was read, and is empty. The CDN isn't asked, and the
  // earlier announcements go.
  feeds[SITE] = () => Response.json('no feed');
  await OstrelAnnounce.reload();
  expect(OstrelAnnounce.list()).toEqual([]);
});

test('an announcement is new until the panel has shown it', async () => {
  await load([
    item('over', { end: '2026-03-04' }),
    item('always'),
    item('today', { start: '2026-03-05', end: '2026-03-05' }),
    item('tomorrow', { start: '2026-03-06' }),
    item('week', { start: '2026-03-01', end: '2026-03-07', content: '<i>x</i>' }),
  ]);
  const marked = () => [bell, narrowBell].map(({ title, lastElementChild }) => [title, lastElementChild!.className]);
  // Three are unread: `always`, `today` and `week`. One is over and one hasn't started.
  expect(marked()).toEqual(Array(2).fill(['公告（3 条未读）', 'dot']));
  OstrelAnnounce.openPanel();
  OstrelAnnounce.closePanel();
  expect(marked()).toEqual(Array(2).fill(['公告', 'dot hidden']));
  // The latest start comes first, an empty one after all dates, and what is over last. A start and
  // end on the same day are shown as one date, and markup stays plain text.
  expect(rows()).toEqual([
    'today 2026-03-05 today.',
    'week 2026-03-01 ~ 2026-03-07 <i>x</i>',
    'always always.',
    'over 已结束 over.',
  ]);
  vi.setSystemTime('2026-03-06T12:00:00');
  expect(OstrelAnnounce.unread()).toEqual(['tomorrow']);
  OstrelAnnounce.openPanel();
  // The list is drawn before its items are marked as read, so the new one still has its dot.
  expect(marks()).toBe(1);
});

test('what arrives while the panel is open is still new when it opens again', async () => {
  OstrelAnnounce.openPanel();
  await load([item('late')]);
  // Loading redraws the open panel but marks nothing as read; only opening does that.
  expect([marks(), OstrelAnnounce.unread()]).toEqual([1, ['late']]);
  OstrelAnnounce.closePanel();
  OstrelAnnounce.openPanel();
  expect([marks(), OstrelAnnounce.unread()]).toEqual([1, []]);
});

test('Escape and a click beside the panel close it, and nothing below', () => {
  const below = vi.fn<() => void>();
  document.addEventListener('keydown', below);
  const panel = elements.announcePanel!;
  const isOpen = () => !panel.classList.contains('hidden');
  const escape = () => document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  // `startAnnouncements` only provides what the control does, so the test connects the bell to it.
  bell.addEventListener('click', () => controls.announcements.press());
  bell.focus();
  bell.click();
  panel.click();
  expect(isOpen() && document.activeElement === panel).toBe(true);
  escape();
  expect(isOpen() || document.activeElement !== bell).toBe(false);
  // The Escape that closes the panel must not reach the page's own listeners; the next one does.
  expect(below).not.toHaveBeenCalled();
  escape();
  expect(below).toHaveBeenCalledOnce();
  bell.click();
  document.body.click();
  expect(isOpen()).toBe(false);
  // The bell opens and closes in turn. Its opening click also reaches the document, where it must
  // not count as a click beside the panel.
  for (const open of [true, false]) {
    bell.click();
    expect(isOpen()).toBe(open);
  }
});

test.each([
  ['no news', [], '0', ['local-birthday-2026']],
  ['news without a date', [item('version')], null, ['version']],
  ['news of these days', [item('party', { start: '2026-10-10' })], null, ['party']],
  ['the birthday plug-in', [], '1', []],
])('her birthday, with %s', async (_, feed, plugin, ids) => {
  if (plugin) Store.setItem('ostrel_plugin_birthday', plugin);
  else Store.removeItem('ostrel_plugin_birthday');
  // Any active item in the feed displaces the birthday, also one without dates or one that began a
  // week before.
  await load(feed, '2026-10-17');
  expect(OstrelAnnounce.unread()).toEqual(ids);
  await load(feed, '2026-10-18');
  expect(OstrelAnnounce.unread()).not.toContain('local-birthday-2026');
});

test('the last 80 read announcements are remembered', async () => {
  const ids = Array.from({ length: 80 }, (_, index) => `old-${index}`);
  // The null is dropped as it is no string. With `one` there are 81 ids, so the oldest, `old-0`,
  // goes.
  Store.setItem('ostrel_announce_read', JSON.stringify([null, ...ids]));
  expect(OstrelAnnounce.show({ id: 'one', title: 't', content: 'c', start: '', end: '', action: '' })).toBe(true);
  elements.serverAnnounceClose!.click();
  expect(OstrelAnnounce.readIds()).toEqual([...ids.slice(1), 'one']);
});
