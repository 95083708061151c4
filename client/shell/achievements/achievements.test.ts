/*
 * Checks how achievements are unlocked, merged with those of other devices, stored and shown.
 * Storage is kept in memory, and both ways of asking the server end in `answer`, which replies
 * from `server.counts` or fails as if offline. The first test starts the achievements for the
 * whole file, and the tests in the block below rely on that. They prepare conversations with
 * `talk` and stored records with `restore`, then unlock, evaluate or open the page, and compare
 * what was stored.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { ACHIEVEMENTS_KEY } from '../../../common/achievements.ts';
import { changeElsewhere, emptyStore, values } from '../../../test/memory-store.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { TalkCounts } from '../../../common/protocol/talks.ts';
import { state } from '../../state/app-state.ts';
import { loadConversations } from '../../state/conversations.ts';
import { controls } from '../../ui/controls.ts';
import { OstrelAchievements, startAchievements } from './index.ts';

/** What the server says of all messages; nothing while it can't be reached. */
const server: { counts: TalkCounts | null; asked: string } = { counts: null, asked: '' };
function answer(route: string): string {
  // Noted before the failure, so a test can tell whether the server was asked even when it can't
  // be reached.
  server.asked = route;
  if (!server.counts) throw new TypeError('Failed to fetch');
  return JSON.stringify(server.counts);
}
vi.stubGlobal('fetch', async (route: string) => new Response(answer(route)));
// `evaluate` returns its result at once, which a `fetch` couldn't provide. So `send` has the
// response ready when it returns, as a synchronous request does.
vi.stubGlobal(
  'XMLHttpRequest',
  class {
    status = 200;
    responseText = '';
    #route = '';
    open = (_method: string, route: string) => void (this.#route = route);
    send = () => void (this.responseText = answer(this.#route));
  },
);

const LONG_AGO = '2024-10-17T01:23:45.678Z';
const LATER = '2099-01-01T00:00:00.000Z';
const EVENTS = OstrelAchievements.DEFS.filter(({ special }) => special).map(({ id }) => id);

const record = (unlockedAt = LONG_AGO, detail = '') => ({ unlockedAt, detail });
const records = (ids: readonly string[]) => Object.fromEntries(ids.map((id) => [id, record()]));
const stored = () => JSON.parse(values.get(ACHIEVEMENTS_KEY) ?? '{}').items;
/**
 * Replaces the whole stored record as a change from elsewhere, so what isn't in `items` is gone.
 */
const restore = (items: object) => changeElsewhere(ACHIEVEMENTS_KEY, { version: 1, items });
const titles = () => [...document.querySelectorAll('#achList .card-title')].map((title) => title.textContent);
const count = () => document.getElementById('achCount')!.textContent;

/**
 * Replaces all conversations, so `talk(0)` leaves none. The time is a text as the page shows it,
 * and the night is recognised by it.
 */
function talk(conversations: number, messages = 1, timestamp = '下午1:23:43') {
  const list = Array.from({ length: conversations }, (_, at) => ({
    id: `c${at}`,
    messages: Array.from({ length: messages }, (_none, of) => ({ id: `m${of}`, role: 'user', text: 'hi', timestamp })),
  }));
  values.set('ostrel_open_conversations', JSON.stringify(list));
  loadConversations();
}

// Has to run first, because it needs the time before `startAchievements`, which the later tests
// take as done.
test('what a plug-in unlocks before the stored achievements are there is added to them', async () => {
  emptyStore({
    [ACHIEVEMENTS_KEY]: { version: 1, items: { first_words: record(), lantern_day: record(LONG_AGO, '旧') } },
  });
  expect(OstrelAchievements.unlock('lantern_makeup')).toBe(true);
  OstrelAchievements.unlock('lantern_day', '新');
  // Until the stored ones are read, writing would overwrite them, so the unlock has to wait.
  expect(stored()).not.toHaveProperty('lantern_makeup');
  startAchievements();
  await vi.waitFor(() => expect(Object.keys(stored())).toHaveLength(3));
  // The old time stays, and the newer note replaces the old one.
  expect(stored().lantern_day).toEqual(record(LONG_AGO, '新'));
});

describe('once they are there', () => {
  beforeEach(() => {
    OstrelAchievements.close();
    Object.assign(server, { counts: null, asked: '' });
    emptyStore();
    talk(0);
    // The unlocked ones are also held in memory, so emptying the store isn't enough. The restored
    // empty record takes them away.
    restore({});
  });

  test('an unlock of another device is kept, at the earlier time', () => {
    OstrelAchievements.unlock('lantern_day', '灯');
    const own = stored().lantern_day;
    // 2099 is later than the unlock just made, so the own record wins, note included. `long_gone`
    // has no definition here and must be kept all the same.
    restore({ lantern_day: record(LATER), long_gone: record() });
    expect(stored()).toEqual({ lantern_day: own, long_gone: record() });
    OstrelAchievements.unlock('lantern_makeup');
    expect(Object.keys(stored())).toEqual(['lantern_day', 'long_gone', 'lantern_makeup']);
  });

  test('a restored backup takes away what it lacks', () => {
    OstrelAchievements.unlock('lantern_day');
    restore({ first_words: record() });
    expect(OstrelAchievements.isUnlocked('lantern_day')).toBe(false);
    expect(Object.keys(stored())).toEqual(['first_words']);
  });

  test('a second unlock only completes the note', () => {
    restore({ lantern_day: record() });
    expect(OstrelAchievements.unlock('lantern_day', '蛋糕')).toBe(false);
    // An empty note doesn't erase the one that is there.
    expect(OstrelAchievements.unlock('lantern_day', '')).toBe(false);
    // Every object inherits a `toString`, so a plain lookup by id would take it for an
    // achievement.
    expect(OstrelAchievements.unlock('toString')).toBe(false);
    expect(stored()).toEqual({ lantern_day: record(LONG_AGO, '蛋糕') });
  });

  test('the page shows at once what opening it unlocks, and what that unlocks the next time', async () => {
    restore(records(EVENTS));
    talk(10);
    controls.achievements.press();
    expect(count()).toBe('6 / 14');
    expect(titles().slice(4, 7)).toEqual(['初次相遇', '旅途同行', '旅行日记']);
    controls.achievements.press();
    await vi.waitFor(() => expect(count()).toBe('7 / 14'));
    expect(OstrelAchievements.isUnlocked('stargazer')).toBe(true);
    // What was unlocked stays so, although the conversations that led to it are gone.
    talk(0);
    expect(OstrelAchievements.evaluate()).toEqual([]);
    expect(OstrelAchievements.isUnlocked('first_words')).toBe(true);
  });

  test('all others unlock the last one', () => {
    restore(records(OstrelAchievements.DEFS.map(({ id }) => id).filter((id) => id !== 'witch_heir')));
    expect(OstrelAchievements.evaluate()).toEqual(['witch_heir']);
  });

  test('without a server, the page goes by its messages, and what a plug-in has broken costs nothing else', async () => {
    // Two conversations of 500 messages make exactly the 1000 that `long_journey` needs, and their
    // time is just after midnight.
    talk(2, 500, '凌晨12:05:00');
    const { favorites } = state;
    // Null favorites and a conversation without messages make some conditions fail, which must not
    // stop the others.
    Object.assign(state, { favorites: null });
    state.conversations.unshift({ id: 'broken' } as never);
    controls.achievements.press();
    await vi.waitFor(() => expect(Object.keys(stored())).toEqual(['first_words', 'long_journey', 'midnight_talk']));
    // The state is shared with the later tests, so the favorites have to be put back.
    Object.assign(state, { favorites });
  });

  // 999 messages are one too few for `long_journey`, 1000 are enough. The page itself has a single
  // message, so the numbers can come from nowhere but the server.
  test.each([
    ['', { messages: 999, inDeepNight: true }, ['first_words', 'midnight_talk']],
    [' at once', { messages: 1000, inDeepNight: false }, ['first_words', 'long_journey']],
  ])('the server counts the messages that the page has not loaded%s', async (atOnce, counts, unlocked) => {
    talk(1);
    server.counts = { ok: true, ...counts };
    if (atOnce) expect(OstrelAchievements.evaluate()).toEqual(unlocked);
    else controls.achievements.press();
    await vi.waitFor(() => expect(Object.keys(stored())).toEqual(unlocked));
    expect(server.asked).toBe(`${ROUTES.talkCounts}?night`);
  });

  test('a plug-in holds up the page only while there is something to unlock by messages', () => {
    restore(records(['long_journey', 'midnight_talk']));
    talk(1);
    expect(OstrelAchievements.evaluate()).toEqual(['first_words']);
    // With both achievements that depend on the counts unlocked, the loaded conversation is enough
    // for the remaining one, and no request is made.
    expect(server.asked).toBe('');
  });

  test('notes show as text', () => {
    OstrelAchievements.unlock('lantern_day', '<img src=x>\n灯');
    OstrelAchievements.open();
    // Had the note been read as markup, the tag would have become an element and be missing from
    // the text.
    expect(document.querySelector('#achList .ach-detail')!.textContent).toBe('<img src=x>\n灯');
  });
});
