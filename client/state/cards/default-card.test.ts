/*
 * Pins the default persona's texts, so that an accidental edit fails here. The first test checks
 * lengths and script, the second the structure that prompt upgrades search by heading.
 */
import { expect, test } from 'vitest';
import { DEFAULT_CHARACTER_CARD, DEFAULT_CHARACTER_PREFERENCES, LEGACY_DEFAULT_GREETING } from './default-card.ts';

const KANA = /[\u3040-\u30ff]/;

test('the texts of the default persona have their exact lengths', () => {
  const { name, title, worldSetting, characterPrompt, greeting } = DEFAULT_CHARACTER_CARD;
  const texts = {
    name,
    title,
    worldSetting,
    characterPrompt,
    preferences: DEFAULT_CHARACTER_PREFERENCES,
    greeting,
    legacy: LEGACY_DEFAULT_GREETING,
  };
  // Lengths count UTF-16 units, line breaks included, so a deliberate edit must change these
  // numbers too.
  expect(Object.fromEntries(Object.entries(texts).map(([key, text]) => [key, text.length]))).toEqual({
    name: 3,
    title: 4,
    worldSetting: 483,
    characterPrompt: 2229,
    preferences: 617,
    greeting: 8,
    legacy: 54,
  });
  expect(worldSetting.split('\n\n')).toHaveLength(4);
  expect(Object.values(texts).filter((text) => KANA.test(text))).toEqual([]);
});

test('the headings that migrations look for are complete and in order', () => {
  // Only headings that fill a whole line match.
  expect(DEFAULT_CHARACTER_CARD.characterPrompt.match(/^【.+】$/gm)).toEqual([
    '【身份与外貌】',
    '【经历】',
    '【人格核心】',
    '【欧丝翠的好恶与偏好】',
    '【角色扮演表现】',
    '【面对面对话方式】',
    '【互动表现】',
    '【关系与感情边界】',
    '【能力与限制】',
    '【保持角色】',
  ]);
  // Splitting removes the second heading: the first part keeps its own plus six lines, the second
  // just six.
  const [likes, cues] = DEFAULT_CHARACTER_PREFERENCES.split('【角色扮演表现】').map((part) => part.trim().split('\n'));
  expect([likes?.length, cues?.length]).toEqual([1 + 6, 6]);
});
