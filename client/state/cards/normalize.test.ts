/*
 * Checks how stored cards are brought up to date, by running the two normalisers on real input
 * without mocks. Each row of the table gives a stored value and the card expected from it, and the
 * result then goes through the same function again. A separate test covers ids, which only the
 * list function handles.
 */
import { expect, test } from 'vitest';
import { DEFAULT_CHARACTER_CARD, DEFAULT_CHARACTER_PREFERENCES, LEGACY_DEFAULT_GREETING } from './default-card.ts';
import { normalizeCardList, normalizeCharacterCard } from './normalize.ts';

const DEFAULT = DEFAULT_CHARACTER_CARD;
/**
 * The name isn't the default persona's, so the prompt is never upgraded, whatever markers it
 * contains.
 */
const OWN = { name: '阿九', title: '', worldSetting: '山城', characterPrompt: '守夜人', greeting: '来了' };
const EMPTIED = { title: '', worldSetting: '', characterPrompt: '', greeting: '' };
const NEW_PREFERENCES = `${DEFAULT_CHARACTER_PREFERENCES}\n\n`;
/**
 * Exactly three of the markers, the fewest that make a prompt count as a default one. The
 * conversation heading isn't among them, so the preferences go to the end.
 */
const MARKED = '【身份与外貌】【人格核心】【保持角色】\n';
const WITHOUT_PREFERENCES = DEFAULT.characterPrompt.replace(NEW_PREFERENCES, '');

test.each<[string, unknown, object]>([
  ['of today', OWN, OWN],
  ['whose texts were emptied', { name: '阿九', ...EMPTIED }, { name: '阿九', ...EMPTIED }],
  ['without any content', {}, DEFAULT],
  ['that is no record', null, DEFAULT],
  [
    'with other kinds of values',
    { ...OWN, name: 5, greeting: {} },
    { ...OWN, name: DEFAULT.name, greeting: DEFAULT.greeting },
  ],
  ['from before titles', { ...OWN, title: undefined }, { ...OWN, title: DEFAULT.title }],
  [
    'with the old greeting',
    { ...OWN, greeting: ` ${LEGACY_DEFAULT_GREETING}` },
    { ...OWN, greeting: DEFAULT.greeting },
  ],
  [
    'of separate notes',
    { name: '阿九', title: '', world: '山城', personality: '安静', habits: '', style: '短句', greeting: '来了' },
    {
      ...OWN,
      title: DEFAULT.title,
      characterPrompt: `${DEFAULT.characterPrompt}\n\n# 自定义补充\n【性格特点】\n安静\n\n【说话风格】\n短句`,
    },
  ],
  ['of a world alone', { name: '阿九', world: '山城' }, { ...DEFAULT, name: '阿九', worldSetting: '山城' }],
  ['with the default prompt before preferences', { ...DEFAULT, characterPrompt: WITHOUT_PREFERENCES }, DEFAULT],
  [
    'with that prompt under another name',
    { ...OWN, characterPrompt: WITHOUT_PREFERENCES },
    { ...OWN, characterPrompt: WITHOUT_PREFERENCES },
  ],
  [
    'with the default prompt and no place for preferences',
    { ...DEFAULT, characterPrompt: MARKED },
    { ...DEFAULT, characterPrompt: `${MARKED}\n${DEFAULT_CHARACTER_PREFERENCES}` },
  ],
  [
    'with the default prompt and earlier preferences',
    { ...DEFAULT, characterPrompt: `${MARKED}【好恶与偏好】旧$&\n【角色扮演表现】旧\n【面对面对话方式】后` },
    { ...DEFAULT, characterPrompt: `${MARKED}${NEW_PREFERENCES}【面对面对话方式】后` },
  ],
  [
    'of a persona of one’s own with preferences under that heading',
    { ...OWN, characterPrompt: `${MARKED}【好恶与偏好】爱吃面\n【角色扮演表现】\n【面对面对话方式】后` },
    { ...OWN, characterPrompt: `${MARKED}【好恶与偏好】爱吃面\n【角色扮演表现】\n【面对面对话方式】后` },
  ],
])('a stored card %s', (_, stored, expected) => {
  const card = normalizeCharacterCard(stored);
  expect(card).toEqual(expected);
  // A second pass must change nothing. Otherwise the preferences, for example, could be added
  // again each time a card is read.
  expect(normalizeCharacterCard(card)).toEqual(card);
});

test('every entry has an id of its own', () => {
  // The first id is trimmed to "a", so the second entry is a duplicate and the third has none:
  // both get new ids.
  const ids = normalizeCardList([{ ...OWN, id: ' a ' }, { ...OWN, id: 'a' }, OWN, { ...OWN, id: 'b' }]).map(
    ({ id }) => id,
  );
  expect(ids).toEqual(['a', expect.stringMatching(/^card_[a-z\d]+_[a-z\d]{5}$/), expect.stringMatching(/^card_/), 'b']);
  // The patterns above would also accept the same new id twice.
  expect(new Set(ids).size).toBe(4);
});
