/*
 * Merges backups into stores whose lists have the forms that older versions or damage may leave,
 * and looks at what the records say, since a merge may change their ids. `open` writes whole texts
 * into a new database file; `merge` opens the backup in the same way, brings it up to date,
 * attaches its file and restores from it. The first test draws its stores from seeded numbers, so
 * a failing seed can be repeated, and the others trace single cases. The tests share a temporary
 * folder and the counter that names its files.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { migrate, transaction } from '../database.ts';
import { bringUpToDate } from './old-forms.ts';
import { openRows } from './rows.ts';
import { Values } from './values.ts';

/**
 * The member that tells the records of a list apart. `said` goes by it, as ids may change.
 */
const LISTS = {
  ostrel_open_conversations: 'title',
  ostrel_open_character_cards: 'name',
  ostrel_open_categories: 'name',
  ostrel_open_favorites: 'text',
} as const;
type Key = keyof typeof LISTS;
type Stored = Record<string, unknown>;

const PAIRS = 100;

/** Random numbers, the same in each run. */
function random(seed: number) {
  let state = seed + 1;
  return (below: number) => {
    // `Math.imul` gives a signed number, which `>>> 0` makes unsigned, so that no remainder is
    // negative. For seed 0 the first state is 48271, so the first `pick(5)` gives 1, which is
    // `none` in `IDS`.
    state = (Math.imul(state, 48_271) >>> 0) % 0x7fffffff;
    return state % below;
  };
}
type Random = ReturnType<typeof random>;

/** Today's ids, and what older versions had in their place. */
const IDS: Record<string, (said: string, at: number, count: number) => object> = {
  today: (said) => ({ id: `id_${said}` }),
  none: () => ({}),
  // Counts by place, so different records of the two sides clash: the first is 1 on both.
  numbers: (_, at) => ({ id: at + 1 }),
  // With two or more records, all get `same`; a single one keeps an id of its own.
  doubled: (said, _, count) => ({ id: count > 1 ? 'same' : `id_${said}` }),
  some: (said, at) => (at % 2 ? {} : { id: `id_${said}` }),
};

/** Other ways to write the same JSON. */
const SPELLINGS: ((value: unknown) => string)[] = [
  JSON.stringify,
  (value) => JSON.stringify(value, null, 2),
  (value) =>
    JSON.stringify(value).replace(/[^ -~]/g, (each) => `\\u${each.charCodeAt(0).toString(16).padStart(4, '0')}`),
  (value) =>
    JSON.stringify(value, (_, it) =>
      it && typeof it === 'object' && !Array.isArray(it) ? Object.fromEntries(Object.entries(it).reverse()) : it,
    ),
];

/** All that somebody may have after years. Both sides have some of it in common. */
function store(side: string, pick: Random): Record<Key, Stored[]> {
  const ids = () => Object.values(IDS)[pick(Object.keys(IDS).length)]!;
  const list = (what: string, make: (said: string) => Stored) => {
    const id = ids();
    const own = Array.from({ length: pick(4) }, (_, at) => `${what}·${side}${at}`);
    // These texts don't name the side, so both sides can have them: if 1 and 2 are drawn, they
    // share `对话·共0`.
    const common = Array.from({ length: pick(3) }, (_, at) => `${what}·共${at}`);
    // Common records come first or last, so the same record may have another place, and thus
    // another number, on each side.
    const all = pick(2) ? [...own, ...common] : [...common, ...own];
    return all.map((said, at) => ({ ...id(said, at, all.length), ...make(said) }));
  };
  return {
    ostrel_open_conversations: list('对话', (title) => ({
      title,
      messages: list(`${title}·消息`, (text) => ({ role: 'user', [pick(2) ? 'text' : 'content']: text })),
    })),
    ostrel_open_character_cards: list('人设', (name) => ({ name, characterPrompt: name, worldSetting: name })),
    ostrel_open_categories: list('文件夹', (name) => ({ name })),
    ostrel_open_favorites: list('语笺', (text) => ({ type: 'message', text })),
  };
}

/** What all records say, each with what its messages say. */
function said(lists: Record<Key, Stored[]>): string[] {
  // Puts the conversation before each message, so that one which lands in the wrong conversation
  // counts as missing.
  return Object.entries(LISTS).flatMap(([key, member]) =>
    lists[key as Key].flatMap((record) => [
      String(record[member]),
      ...((record.messages as Stored[]) ?? []).map(({ text, content }) => `${record[member]} > ${text ?? content}`),
    ]),
  );
}

const stored = (values: Values): Record<Key, Stored[]> =>
  Object.fromEntries(
    Object.entries(values.texts(Object.keys(LISTS))).map(([key, text]) => [key, JSON.parse(text ?? '[]')]),
  ) as never;

let folder: string;
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'ostrel-old-'))));
afterAll(() => rm(folder, { recursive: true }));

type Texts = Record<string, string>;

let files = 0;

/**
 * Each store gets a file of its own, since `merge` attaches a backup by its location, which a
 * database in memory doesn't have.
 */
function open(texts: Texts) {
  const database = new DatabaseSync(join(folder, `${(files += 1)}`));
  database.exec('PRAGMA synchronous = OFF; PRAGMA journal_mode = MEMORY');
  const values = new Values(migrate(database));
  values.write({ data: texts });
  return { database, values };
}

function merge({ database, values }: ReturnType<typeof open>, backup: Texts) {
  const { database: staged } = open(backup);
  const rows = openRows(staged);
  const theirs = { rows, ...bringUpToDate(rows) };
  database.prepare('ATTACH ? AS backup').run(staged.location()!);
  transaction(database, () => values.restore(theirs, 'merge', 'x'));
  // SQLite refuses to detach within a transaction, so this comes after it. The name `backup` has
  // to be free again, as tests merge into one device twice.
  database.exec('DETACH backup');
  staged.close();
}

test(`of ${PAIRS} pairs of stores in old and new forms nothing is missing once they are merged, and nothing doubled`, () => {
  for (let seed = 0; seed < PAIRS; seed++) {
    const pick = random(seed);
    const [ours, theirs] = [store('甲', pick), store('乙', pick)];
    const [here, backup] = [ours, theirs].map((lists) =>
      Object.fromEntries(Object.entries(lists).map(([key, list]) => [key, SPELLINGS[pick(4)]!(list)])),
    ) as [Texts, Texts];
    const device = open(here);
    merge(device, backup);
    const merged = stored(device.values);
    // The seed is compared with itself just to appear when the test fails. `arrayContaining`
    // ignores the order and the ids.
    expect([seed, said(merged)]).toEqual([seed, expect.arrayContaining([...said(ours), ...said(theirs)])]);
    merge(device, backup);
    // The same backup again must change nothing: a record that isn't recognized would be added
    // once more.
    expect([seed, stored(device.values)]).toEqual([seed, merged]);
    device.database.close();
  }
});

const CARDS = 'ostrel_open_character_cards';
const TALKS = 'ostrel_open_conversations';
const card = (id: string, name: string) => ({ id, name });
/**
 * Numbers messages from `m0`, so talks with different texts clash: `talk('a', '你好')` and
 * `talk('a', '再见')` both have an `m0`.
 */
const talk = (id: string, ...texts: string[]) => ({ id, messages: texts.map((text, at) => ({ id: `m${at}`, text })) });

// `says` gives pieces that the merged text of a key must contain exactly once. In the first case
// the text here breaks off and is no JSON, so the backup's `你好` becomes the value, while `半句` has
// to turn up under the `ostrel_unreadable_` key.
test.for<[what: string, here: Texts, backup: Texts, says: Record<string, string[]>]>([
  [
    'what can’t be read here is put aside',
    { [TALKS]: '[{"id":"a","title":"半句' },
    { [TALKS]: JSON.stringify([talk('b', '你好')]) },
    { [TALKS]: ['你好'], [`ostrel_unreadable_${TALKS}`]: ['半句'] },
  ],
  [
    'what can’t be read in the backup replaces nothing, not even what was put aside before',
    { [CARDS]: JSON.stringify([card('a', '甲')]), [`ostrel_unreadable_${CARDS}`]: '早先', ostrel_theme_custom: '{}' },
    { [CARDS]: '[{"name":"半句', ostrel_theme_custom: '{"' },
    { [CARDS]: ['甲'], [`ostrel_unreadable_${CARDS}`]: ['早先'], ostrel_theme_custom: ['{}'] },
  ],
  [
    'a record in place of a list',
    { [TALKS]: JSON.stringify([talk('a', '你好')]), ostrel_open_settings: '{"fontSize":14}' },
    { [TALKS]: '{}', ostrel_open_settings: '[]' },
    { [TALKS]: ['你好'], ostrel_open_settings: ['14'] },
  ],
  [
    'each device’s first card, which has the same id everywhere',
    {
      [CARDS]: JSON.stringify([card('card_first', '甲')]),
      [TALKS]: '[{"id":"a","cardId":"card_first","messages":[]}]',
    },
    { [CARDS]: JSON.stringify([card('card_first', '乙')]) },
    { [CARDS]: ['甲', '乙'], [TALKS]: ['"cardId":"card_'] },
  ],
  [
    'conversations with numbers for ids, of which two begin alike',
    { [TALKS]: JSON.stringify([talk('conversation_1', '嗨', '甲'), talk('conversation_2', '嗨', '乙')]) },
    { [TALKS]: JSON.stringify([talk('conversation_1', '丙'), talk('conversation_2', '丁')]) },
    { [TALKS]: ['甲', '乙', '丙', '丁'] },
  ],
  [
    'the single card of an older version',
    { [CARDS]: JSON.stringify([card('a', '甲')]) },
    { ostrel_open_character_card: '{"name":"乙"}' },
    { [CARDS]: ['甲', '乙'] },
  ],
  [
    'two messages under one id',
    { [TALKS]: JSON.stringify([talk('a', '你好')]) },
    { [TALKS]: JSON.stringify([talk('a', '再见')]) },
    { [TALKS]: ['你好', '再见'] },
  ],
])('merged: %s', ([, here, backup, says]) => {
  const device = open(here);
  merge(device, backup);
  // Shows whether a repeated merge adds anything: a text with two `甲` splits into three pieces,
  // which counts as 2 instead of 1.
  merge(device, backup);
  const texts = device.values.texts();
  // Nothing may be there twice.
  for (const [key, parts] of Object.entries(says))
    for (const part of parts) expect([part, texts[key]!.split(part).length - 1]).toEqual([part, 1]);
});

test('what an older version has kept of a plug-in as one text is taken apart, here and in a backup', () => {
  const withPet = (pet: object) => {
    const device = open({ ostrel_mod_storage: '{}' });
    // Goes straight into the rows, one level below the key, to leave the pet as one text instead
    // of a part for each member.
    openRows(device.database).put('ostrel_mod_storage/pet', JSON.stringify(pet), '', 1);
    return device;
  };
  const [here, backup] = [withPet({ name: '团子', mood: 1 }), withPet({ name: '圆子', food: { tea: 2 } })];
  const values = new Values(here.database);
  expect(values.part('ostrel_mod_storage/pet/name')).toBe('"团子"');
  merge({ ...here, values }, new Values(backup.database).texts() as Texts);
  // Merged member by member: the backup's `name` wins, `mood` stays since the backup lacks it, and
  // `food` is added.
  expect(JSON.parse(values.texts().ostrel_mod_storage!)).toEqual({ pet: { name: '圆子', mood: 1, food: { tea: 2 } } });
});

test('a reminder follows its conversation, which gets another id', () => {
  const task = { id: 't', content: '喝水', nextAt: 1, conversationId: 'conversation_1' };
  const here = { [TALKS]: [talk('conversation_1', '甲')], ostrel_open_tasks: [task] };
  const device = open(Object.fromEntries(Object.entries(here).map(([key, list]) => [key, JSON.stringify(list)])));
  merge(device, { [TALKS]: JSON.stringify([talk('conversation_1', '乙')]) });
  const texts = device.values.texts();
  const [{ conversationId }] = JSON.parse(texts.ostrel_open_tasks!);
  const talks: ReturnType<typeof talk>[] = JSON.parse(texts[TALKS]!);
  // Looks for the id that the reminder has now. `toMatchObject` compares the lengths of arrays
  // too, so `乙` must not have joined this conversation.
  expect(talks.find(({ id }) => id === conversationId)?.messages).toMatchObject([{ text: '甲' }]);
});

test('a text that was never JSON is no damaged one', () => {
  const device = open({ ostrel_theme: 'dark' });
  merge(device, { ostrel_theme: 'light' });
  // Compares all keys, so a text that was put aside as unreadable would show up here.
  expect(device.values.texts()).toEqual({ ostrel_theme: 'light' });
});
