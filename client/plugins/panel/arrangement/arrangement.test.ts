/*
 * Checks the arrangement of the plug-in list from the outside: the tests draw cards, click or
 * press keys in the real DOM, then compare the list as text and what the store holds. Before each
 * test the store gets the same groups and orders and the page a fresh list, so no test builds on
 * the arrangement of another. Only the dialogs are mocked, and a test that needs an answer must
 * queue it before the click or call that asks.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { changeElsewhere, emptyStore, Store, values, written } from '../../../../test/memory-store.ts';
import { showCustomAlert, showCustomConfirm, showCustomPrompt } from '../../../ui/dialogs.ts';
import { addGroup, arrangeCards, type PluginCard } from './index.ts';

// Vitest hoists this above the imports, so the code under test gets the mocks too. Without a
// queued answer they return undefined.
vi.mock('../../../ui/dialogs.ts', () => ({
  showCustomAlert: vi.fn(),
  showCustomConfirm: vi.fn(),
  showCustomPrompt: vi.fn(),
}));

const GROUPS = [
  { id: 'look', name: '外观' },
  { id: 'play', name: '玩法', collapsed: true },
];

let list: HTMLElement;
/**
 * Keeps one element per id within a test, so that a second `show` passes the same elements, as
 * tests of identity and focus need.
 */
const cards = new Map<string, PluginCard>();

function card(id: string): PluginCard {
  const element = document.createElement('article');
  element.className = 'mod-card';
  element.dataset.modId = id;
  element.innerHTML = '<button class="mod-grip"></button>';
  return { id, name: id.toUpperCase(), element };
}

/**
 * Each character is the id of one plug-in: 'acef' shows four cards.
 */
function show(ids: string) {
  for (const id of ids) if (!cards.has(id)) cards.set(id, card(id));
  arrangeCards(
    list,
    [...ids].map((id) => cards.get(id)!),
  );
}

/** The list as text: "a 外观2(b c) d". */
const shown = () =>
  [...list.children]
    .map((item) => {
      const ids = [...item.querySelectorAll<HTMLElement>('.mod-card')].map(({ dataset }) => dataset.modId);
      const said = (part: string) => item.querySelector(`.mod-group-${part}`)?.textContent;
      return item.matches('.mod-group')
        ? `${said('name')}${said('count')}(${ids.join(' ')})`
        : item.getAttribute('data-mod-id');
    })
    .join(' ');

const stored = (key: string) => JSON.parse(values.get(`ostrel_mods_${key}`) ?? 'null');
const inGroup = (id: string, part: string) =>
  list.querySelector<HTMLElement>(`[data-group-id="${id}"] .mod-group-${part}`)!;

beforeEach(() => {
  vi.clearAllMocks();
  cards.clear();
  document.body.innerHTML = '<div id="modsList"></div>';
  list = document.getElementById('modsList')!;
  // Covers stale records: d and e point to groups that aren't listed, so both stand on the top
  // level, and x is ordered without having a card.
  emptyStore({
    ostrel_mods_groups: GROUPS,
    ostrel_mods_group_of: { b: 'look', c: 'look', d: 'gone', e: '__ungrouped__' },
    ostrel_mods_order: ['c', 'x', 'b'],
    ostrel_mods_top_order: [
      { t: 'mod', id: 'd' },
      { t: 'mod', id: 'b' },
      { t: 'group', id: 'look' },
      { t: 'group', id: 'gone' },
    ],
  });
});

test('plug-ins stand in their groups and in the stored order, new ones at the end; drawing stores nothing', () => {
  show('abcde');
  // The stored top order gives d and look; b is skipped there because it stands in a group, and
  // gone because no such group exists. What has no stored place follows, loose cards before
  // groups: a, e, play.
  expect(shown()).toBe('d 外观2(c b) a e 玩法0()');
  const kept = cards.get('a')!.element;
  show('acef');
  expect(shown()).toBe('外观1(c) a e f 玩法0()');
  expect(list.contains(kept)).toBe(true);
  expect(written).toEqual([]);
});

// In turn: broken JSON, a value of the wrong type, a record where mostly lists are expected, and a
// list whose entries are all unusable.
test.each(['{', '"text"', '{"a":1}', '[null,7,{}]'])('an arrangement stored as %s counts as none', (text) => {
  vi.spyOn(console, 'error').mockReturnValue();
  for (const key of ['groups', 'group_of', 'order', 'top_order']) Store.setItem(`ostrel_mods_${key}`, text);
  show('ab');
  expect(shown()).toBe('a b');
});

test('a new group comes first, under a name of its own', async () => {
  emptyStore();
  show('ab');
  // The first name is trimmed and taken, the second is a duplicate, the third is reserved by the
  // hidden group; blank and cancelled input end without an alert.
  for (const name of [' 常用 ', '常用', '未分类', '  ', null]) {
    vi.mocked(showCustomPrompt).mockResolvedValueOnce(name);
    await addGroup();
  }
  expect(shown()).toBe('常用0() a b');
  expect(stored('groups').map(({ name }: { name: string }) => name)).toEqual(['未分类', '常用']);
  expect(vi.mocked(showCustomAlert).mock.calls.map(([text]) => text)).toEqual([
    '已经有叫「常用」的分栏了。',
    '已经有叫「未分类」的分栏了。',
  ]);
});

test('a group is renamed, and folded without being drawn anew', async () => {
  show('abc');
  const block = inGroup('look', 'head').parentElement!;
  vi.mocked(showCustomPrompt).mockResolvedValueOnce('玩法');
  inGroup('look', 'rename').click();
  // Renaming goes on after the prompt's promise, so the result has to be awaited.
  await expect.poll(shown).toBe('玩法2(c b) a 玩法0()');
  inGroup('look', 'toggle').click();
  expect([block.className, inGroup('look', 'toggle').title]).toEqual(['mod-group mod-group-collapsed', '展开']);
  inGroup('look', 'name').click();
  expect([block.className, block.isConnected]).toEqual(['mod-group', true]);
  // The head's click listener ignores the grip, so the group stays unfolded.
  inGroup('look', 'grip').click();
  expect(stored('groups')[0]).toEqual({ id: 'look', name: '玩法', collapsed: false });
});

test('only an empty group can be deleted', async () => {
  show('abc');
  inGroup('look', 'del').click();
  expect(showCustomAlert).toHaveBeenCalledExactlyOnceWith(
    '这个分栏里还有 2 个插件：C、B\n\n请先把它们拖出来（拖到列表任意位置），再删除分栏。',
    '不能删除',
    { plain: true },
  );
  vi.mocked(showCustomConfirm).mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  inGroup('play', 'del').click();
  await Promise.resolve();
  expect(shown()).toBe('外观2(c b) a 玩法0()');
  inGroup('play', 'del').click();
  await expect.poll(shown).toBe('外观2(c b) a');
  expect(stored('groups').map(({ id }: { id: string }) => id)).toEqual(['look']);
});

test('what another device changes shows at once, but not under the hand of the user', () => {
  // A refresh during a drag puts itself off with a timer, which the test must control.
  vi.useFakeTimers();
  show('abc');
  const dragged = cards.get('a')!.element;
  dragged.classList.add('mod-dragging');
  changeElsewhere('ostrel_mods_group_of', { a: 'play' });
  expect(shown()).toBe('外观2(c b) a 玩法0()');
  dragged.classList.remove('mod-dragging');
  // The class has to be gone by now, since each retry that still finds a dragged card sets another
  // timer.
  vi.runAllTimers();
  // The change replaced the whole record, so b and c are loose again.
  expect(shown()).toBe('b 外观0() c 玩法1(a)');
  vi.useRealTimers();
});

test('the arrow keys lead a card past others, into open groups and out of them, and keep the focus', () => {
  show('abcd');
  const grip = cards.get('d')!.element.querySelector<HTMLElement>('.mod-grip')!;
  grip.focus();
  const press = (key: string) => {
    // The listener sits on the list, so the event must bubble up from the grip.
    grip.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    return shown();
  };
  // Three steps lead d through look, the fourth out at its end, the fifth past a, the sixth past
  // the folded group. The seventh finds nothing further and changes nothing.
  const way = ['ArrowDown', 'ArrowDown', 'ArrowRight', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowUp'];
  expect(way.map(press)).toEqual([
    '外观3(d c b) a 玩法0()',
    '外观3(c d b) a 玩法0()',
    '外观3(c b d) a 玩法0()',
    '外观2(c b) d a 玩法0()',
    '外观2(c b) a d 玩法0()',
    // A card passes a folded group as a whole.
    '外观2(c b) a 玩法0() d',
    '外观2(c b) a 玩法0() d',
    '外观2(c b) a d 玩法0()',
  ]);
  expect(document.activeElement).toBe(grip);
  expect(stored('group_of').d).toBeUndefined();
  expect(stored('order')).toEqual(['c', 'b', 'a', 'd']);
});
