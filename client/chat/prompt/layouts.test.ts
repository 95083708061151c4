/*
 * Pins down which blocks the two prompt layouts contain and in which order. The tests start from
 * inputs with nearly everything off or on and override single fields. Mostly they compare an
 * outline of tiers and first lines, so the body of a block can change without breaking them; a few
 * look for exact wording where it depends on the inputs.
 */
import { expect, test } from 'vitest';
import type { RequestMessage } from '../../providers/types.ts';
import type { PromptInputs } from './inputs.ts';
import { layeredPrompt, legacyPrompt } from './layouts.ts';
import { THINKING_LANGUAGE_PROMPT, THIRD_PERSON_GM_PROMPT } from './texts.ts';

/**
 * The name is blank rather than missing, which must also lead to the default name. The minute 5
 * shows that the time is padded to 09:05.
 */
const BARE: PromptInputs = {
  text: 'hi',
  conversation: null,
  isBrief: false,
  card: { name: ' ', title: '', worldSetting: '', characterPrompt: '', greeting: '' },
  profile: '',
  user: '小林',
  others: [],
  images: [],
  earlierPictures: new Map(),
  thinking: false,
  includeVoiceJp: false,
  thirdPerson: false,
  now: new Date(2026, 7, 10, 9, 5),
  actionGuide: '',
  hasPresentation: false,
  search: 'none',
  hasComputer: true,
  computerOff: false,
  ask: () => [],
};

/**
 * The spaces around rain and the 500 letters are there to be trimmed and cut; the first test
 * expects 'rain' and 400 letters.
 */
const FULL: PromptInputs = {
  ...BARE,
  conversation: {
    id: '',
    messages: [{ id: '', role: 'ai', text: 'hello', timestamp: '' }],
    worldSetting: ' rain ',
    characterPrompt: 'x'.repeat(500),
  },
  profile: 'profile',
  images: ['data:image/png;base64,AAAA'],
  thinking: true,
  includeVoiceJp: true,
  actionGuide: 'guide',
  hasPresentation: true,
  search: 'tool',
  // Each place answers with its own name, so the outline shows which places were asked. The two
  // hints show that each text of a list becomes a block of its own.
  ask: (place) => (place === 'pluginHints' ? ['hint 1', 'hint 2'] : [place]),
};

/** The tier and the first line of each block. */
function outline(text: string): string[] {
  // Finds a tier's header line and takes the line below it: a header of tier 2 above 'profile'
  // gives '2 profile'. Text without such a header doesn't show up.
  return [...text.matchAll(/^【提示词层级 (\d)｜.+】\n(.*)$/gm)].map(([, tier, heading]) => `${tier} ${heading}`);
}

const systemText = (messages: RequestMessage[]) =>
  messages
    .filter(({ role }) => role === 'system')
    .map(({ content }) => content)
    .join('\n\n');

test('the layered prompt with everything', () => {
  const messages = layeredPrompt({ ...FULL, memory: 'tea' });
  expect(outline(systemText(messages))).toEqual([
    '1 # 提示词层级',
    '1 # 角色扮演核心协议',
    `1 ${THINKING_LANGUAGE_PROMPT}`,
    '2 # 世界观设定',
    '2 # 角色卡',
    '1 guide',
    '2 profile',
    '2 # 当前会话专属设定（仅本会话有效）',
    '1 # 内部配音输出格式（不要展示给用户）',
    '1 # 本轮角色锚点',
    '1 # 日期和时间',
    '4 phone',
    '4 capabilities',
    '4 conduct',
    '4 command',
    '3 hint 1',
    '3 hint 2',
    '1 # 记忆使用规则',
    '5 # 本轮参考记忆数据',
    '1 # 图片对话中的角色一致性',
    '4 manuals',
  ]);
  expect(messages.slice(-3).map(({ role }) => role)).toEqual(['system', 'assistant', 'user']);
  expect(JSON.stringify(messages.at(-1))).toContain('〔此刻是2026年8月10日星期一 09:05〕');
  // The clock time belongs to the user's turn alone, so the system text doesn't change with the
  // minute.
  expect(systemText(messages)).not.toContain('09:05');
  // The blank line after the 400 letters proves that the text was cut there, since a longer one
  // would go on with another x.
  expect(systemText(messages)).toContain(`【独立世界观】\nrain\n【独立人设补充】\n${'x'.repeat(400)}\n\n`);
  // The card has no name, so the rules use the default one.
  expect(systemText(messages)).toContain('欧丝翠');
});

/**
 * What remains when the inputs are bare. A narration still replaces the second entry by its own
 * prompt, which is why that row continues from slice(2).
 */
const ALWAYS = [
  '1 # 提示词层级',
  '1 # 角色扮演核心协议',
  '2 # 世界观设定',
  '2 # 角色卡',
  '1 # 本轮角色锚点',
  '1 # 日期和时间',
];
const { ask } = FULL;
// Without a usable computer, the capabilities, conduct and manuals disappear and one block gives
// the reason. The texts for phone and command and the hints of the plug-ins stay.
test.each<[string, Partial<PromptInputs>, string[]]>([
  ['bare', {}, ALWAYS],
  [
    'a narration keeps the rule for thoughts right behind its own prompt',
    { thirdPerson: true, thinking: true },
    [
      '1 # 提示词层级',
      `1 ${THIRD_PERSON_GM_PROMPT.split('\n')[0]}`,
      `1 ${THINKING_LANGUAGE_PROMPT}`,
      ...ALWAYS.slice(2),
    ],
  ],
  [
    'operations switched off',
    { ask, computerOff: true },
    [...ALWAYS, '4 phone', '4 computerOff', '4 command', '3 hint 1', '3 hint 2'],
  ],
  [
    'in the phone shell',
    { ask, hasComputer: false },
    [...ALWAYS, '4 phone', '4 computerAbsent', '4 command', '3 hint 1', '3 hint 2'],
  ],
])('the layered prompt: %s', (_, inputs, blocks) => {
  expect(outline(systemText(layeredPrompt({ ...BARE, ...inputs, memory: '' })))).toEqual(blocks);
});

test('the search of old words is mentioned in the way in which the model can ask for it', () => {
  // The memory mustn't be empty here, because the rules that mention the search come only along
  // with memories.
  expect(systemText(layeredPrompt({ ...BARE, memory: 'tea', search: 'tool' }))).toContain('工具 recall_search ');
  expect(systemText(layeredPrompt({ ...BARE, memory: 'tea', search: 'tag' }))).toContain('[操作:recall_search {');
  expect(systemText(layeredPrompt({ ...BARE, memory: 'tea' }))).not.toContain('recall_search');
});

test('only memories with the name of another persona are said to be another’s', () => {
  const rules = (others: string[]) => systemText(layeredPrompt({ ...BARE, others, memory: 'tea' }));
  expect(rules([])).not.toContain('那个角色');
  // The names are joined into one sentence, which ends with the default name because the card has
  // none.
  expect(rules(['阿澈', '小满'])).toContain('写着阿澈、小满的，属于那个角色，不属于欧丝翠。');
});

test('the legacy prompt is one system message in another order', () => {
  const related = [{ date: '2026-01-02', content: 'snow' }];
  // Whatever follows the first message lands in rest, so the check of its roles also proves that
  // there is no second system message.
  const [system, ...rest] = legacyPrompt({ ...FULL, thirdPerson: true, memory: 'tea', relatedMemories: related });
  expect(outline(system?.content as string)).toEqual([
    '1 # 提示词层级',
    `1 ${THIRD_PERSON_GM_PROMPT.split('\n')[0]}`,
    '2 # 世界观设定',
    `1 ${THINKING_LANGUAGE_PROMPT}`,
    '2 # 当前会话专属设定（仅本会话有效）',
    '1 # 内部配音字段（不要展示给用户）',
    '1 # 记忆使用规则',
    '5 # 当前话题的相关记忆',
    '5 # 一般长期记忆',
    '1 # 图片对话中的角色一致性（最高优先级）',
    '3 # Live2D 表情与动作控制（可选标签）',
    '4 phone',
    '4 command',
    '4 manuals',
    '1 # 本轮角色锚点',
    '1 # 日期和时间',
  ]);
  expect(rest.map(({ role }) => role)).toEqual(['assistant', 'user']);

  // Related memories alone are enough to bring in the memory rules, while the block of general
  // memories is dropped when its text is empty.
  const bare = legacyPrompt({ ...BARE, memory: '', relatedMemories: related });
  expect(outline(systemText(bare))).toEqual([
    '1 # 提示词层级',
    '2 # 世界观设定',
    '1 # 记忆使用规则',
    '5 # 当前话题的相关记忆',
    '1 # 本轮角色锚点',
    '1 # 日期和时间',
  ]);
});
