/*
 * Drives the persona form through the controls of the page, with dialogs mocked, the clock faked
 * and an in-memory store behind it. The form and the automatic saving are started once and share
 * `state` with all tests, so the cards and the store are reset before each one. A test types or
 * clicks, lets the saving delay pass or flushes it, and then compares the stored cards, `state` or
 * the fields. `receive` plays the other device, often in the middle of an edit.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { control, leaveField, chooseOption, type } from '../../test/controls.ts';
import { emptyStore, values } from '../../test/memory-store.ts';
import { state } from '../state/app-state.ts';
import { DEFAULT_CHARACTER_CARD } from '../state/cards/default-card.ts';
import { changes } from '../state/changes.ts';
import type { CardEntry } from '../state/records.ts';
import { showCustomAlert, showCustomConfirm, showCustomPrompt } from '../ui/dialogs.ts';
import { elements } from '../ui/elements.ts';
import { startPersonaForm } from './persona-form.ts';
import { flushAutoSave, startAutoSave } from './save.ts';

// Vitest hoists this call above the imports, so the form gets the mocks too. A test that opens a
// dialog and depends on the answer has to set it first.
vi.mock('../ui/dialogs.ts', () => ({
  showCustomAlert: vi.fn(),
  showCustomConfirm: vi.fn(),
  showCustomPrompt: vi.fn(),
}));
// A pending edit is saved only when a test moves the clock or ends the editing, so a test can act
// in the time between.
vi.useFakeTimers();

/**
 * The world text is made from the id, so it tells which card the form shows: '甲 的世界' or '乙 的世界'.
 */
const card = (id: string, changed: Partial<CardEntry> = {}): CardEntry => {
  return { id, name: id, title: '', worldSetting: `${id} 的世界`, characterPrompt: '', greeting: '', ...changed };
};

/** Another device brings a new list. */
function receive(cards: CardEntry[], currentCardId: string) {
  // The list has to be in `state` before the call, since the form redraws from there. The store
  // isn't touched, so `stored()` shows only what was saved on this side.
  Object.assign(state, { characterCards: cards, currentCardId });
  changes.cards.call();
}

// Both run once and not before each test: a second start would add the listeners again, and one
// click would then open two dialogs.
startPersonaForm();
startAutoSave(elements.settingsPanel!);

beforeEach(() => {
  emptyStore();
  receive([card('甲'), card('乙')], '甲');
});

/**
 * Before the first save this gives null instead of an error from the parser.
 */
const stored = () => JSON.parse(values.get('ostrel_open_character_cards') ?? 'null');

test('an edit goes into the card in the form, also when another device makes a different one current', () => {
  type('ccName', '甲一');
  // The form stays with 甲, because it moves to the current card only while none of its fields is
  // being edited.
  receive([card('甲'), card('乙')], '乙');
  expect(control('ccName').value).toBe('甲一');
  vi.advanceTimersByTime(300);
  expect(stored()).toEqual([card('甲', { name: '甲一' }), card('乙')]);
  // Leaving the field ends the edit, and the form may now follow to 乙.
  leaveField('ccName');
  vi.advanceTimersByTime(300);
  expect(control('ccName').value).toBe('乙');
});

test('only the edited field is written; the others follow what another device writes', () => {
  type('ccName', '甲一');
  // 甲二 loses to the name typed here, but the new world text survives: each field writes only its
  // own member into the card as it is at that moment.
  receive([card('甲', { name: '甲二', worldSetting: '新的世界' }), card('乙')], '甲');
  expect(control('ccWorldSetting').value).toBe('新的世界');
  leaveField('ccName');
  flushAutoSave();
  expect(stored()[0]).toEqual(card('甲', { name: '甲一', worldSetting: '新的世界' }));
});

test('the choice of another card first saves what was typed', () => {
  type('ccGreeting', '你来了 ');
  // The form reads the chosen id before it ends the edit, since a redraw sets the select back to
  // the card that is still current.
  chooseOption('ccPresetSelect', '乙');
  expect(stored()[0]).toEqual(card('甲', { greeting: '你来了' }));
  expect(control('ccWorldSetting').value).toBe('乙 的世界');
  // The delay passes once more to show that the greeting isn't written a second time, into the
  // card now in the form.
  vi.advanceTimersByTime(300);
  expect(stored()[1]).toEqual(card('乙'));
});

test('saving during a pause changes nothing in the field', () => {
  type('ccWorldSetting', '第一段\n\n');
  vi.advanceTimersByTime(300);
  expect(stored()[0].worldSetting).toBe('第一段');
  // Only the stored text is trimmed. If the field were trimmed as well, the blank lines would
  // vanish while the user pauses before the next paragraph.
  expect(control('ccWorldSetting').value).toBe('第一段\n\n');
});

test('once it is saved, a text gives way to what another device writes, and leaving the field undoes nothing', () => {
  type('ccGreeting', '在电脑上写的 ');
  vi.advanceTimersByTime(300);
  receive([card('甲', { greeting: '后来在手机上写的' }), card('乙')], '甲');
  expect(control('ccGreeting').value).toBe('后来在手机上写的');
  leaveField('ccGreeting');
  vi.advanceTimersByTime(300);
  // This looks at `state`, because the other device's text came in there and leaving the field
  // saves nothing new.
  expect(state.characterCards[0]!.greeting).toBe('后来在手机上写的');
});

test('what another device writes doesn’t break off a word that is being written here, with which the field is then saved', () => {
  const compose = (event: string) =>
    control('ccGreeting').dispatchEvent(new CompositionEvent(event, { bubbles: true }));
  // In the test above, a pause of 300 ms was enough for the field to give way. Until the
  // composition ends, it isn't.
  compose('compositionstart');
  type('ccGreeting', "ni'hao");
  vi.advanceTimersByTime(300);
  receive([card('甲', { greeting: '在手机上写的' }), card('乙')], '甲');
  expect(control('ccGreeting').value).toBe("ni'hao");
  type('ccGreeting', '你好');
  compose('compositionend');
  vi.advanceTimersByTime(300);
  expect(stored()[0].greeting).toBe('你好');
});

test('after a yes the default card replaces what the form showed, also over an edit that still waits', async () => {
  const reset = async (isSure: boolean) => {
    vi.mocked(showCustomConfirm).mockResolvedValueOnce(isSure);
    control('resetCharacterBtn').click();
    // The asynchronous variant also lets the promise of the dialog settle, so the card is replaced
    // before the store is read.
    await vi.advanceTimersByTimeAsync(300);
    return stored();
  };
  type('ccName', '甲一');
  // A no still saves the typed name, because the form ends the edit before it asks.
  expect(await reset(false)).toEqual([card('甲', { name: '甲一' }), card('乙')]);
  type('ccName', '甲二');
  // 乙 is current now, but the form remembers the id of the card it showed when the button was
  // pressed, so 甲 is the one replaced.
  receive([card('甲'), card('乙')], '乙');
  leaveField('ccName');
  expect(await reset(true)).toEqual([{ id: '甲', ...DEFAULT_CHARACTER_CARD }, card('乙')]);
});

test('the preview has every character of the card, and the default name in place of an empty one', () => {
  type('ccName', ' ');
  type('ccCharacterPrompt', '**不**是 <b>标记</b> ');
  control('previewPromptBtn').click();
  const { title } = DEFAULT_CHARACTER_CARD;
  // The text runs on to the start of the closing note, so anything added between the card and the
  // note would fail the test.
  const text = `# 世界观设定\n甲 的世界\n\n# 角色卡\n角色名：欧丝翠\n称号：${title}\n**不**是 <b>标记</b>\n\n（说明`;
  expect(showCustomAlert).toHaveBeenCalledWith(expect.stringContaining(text), '角色卡生成的 System Prompt', {
    plain: true,
  });
  flushAutoSave();
  // The preview fills an empty name with the default card's name, while the saved card gets the
  // word for unnamed ones.
  expect(stored()[0].name).toBe('未命名');
});

/**
 * The arguments of the prompt for each button: the question and the suggested name.
 */
const CARD_QUESTIONS = {
  ccPresetNew: ['新的人设名', '新的人设'],
  ccPresetDup: ['复制为（新的人设名）', '甲 副本'],
  ccPresetRename: ['人设改名', '甲'],
} as const;
const names = () => state.characterCards.map(({ name }) => name);

// Null is a cancelled dialog and changes nothing. A blank answer means the suggestion, which for a
// renaming is the old name.
test.each<[keyof typeof CARD_QUESTIONS, string | null, string[]]>([
  ['ccPresetNew', ' 丙 ', ['甲', '乙', '丙']],
  ['ccPresetNew', ' ', ['甲', '乙', '新的人设']],
  ['ccPresetNew', null, ['甲', '乙']],
  ['ccPresetDup', '丙', ['甲', '乙', '丙']],
  ['ccPresetDup', ' ', ['甲', '乙', '甲 副本']],
  ['ccPresetRename', ' 丙 ', ['丙', '乙']],
  ['ccPresetRename', ' ', ['甲', '乙']],
  ['ccPresetRename', null, ['甲', '乙']],
])('%s answered with %j', async (button, answer, expected) => {
  vi.mocked(showCustomPrompt).mockResolvedValue(answer);
  type('ccGreeting', '你来了');
  control(button).click();
  await vi.waitFor(() => expect(names()).toEqual(expected));
  expect(showCustomPrompt).toHaveBeenLastCalledWith(...CARD_QUESTIONS[button]);
  // What was typed before is saved in its card, and copied with it.
  expect(state.characterCards[0]!.greeting).toBe('你来了');
  // A new card becomes current and starts with an empty greeting.
  expect(control('ccGreeting').value).toBe(button === 'ccPresetNew' && answer !== null ? '' : '你来了');
});

test('a new name reaches its card although another device replaced the list meanwhile', async () => {
  vi.mocked(showCustomPrompt).mockImplementation(async () => {
    // 甲 is now second and no longer current, so a renaming by position or of the current card
    // would hit 丁.
    receive([card('丁'), card('甲')], '丁');
    return '丙';
  });
  control('ccPresetRename').click();
  await vi.waitFor(() => expect(names()).toEqual(['丁', '丙']));
});

test('a name that the user leaves as it is doesn’t take the place of a newer one', async () => {
  vi.mocked(showCustomPrompt).mockImplementation(async (_, name) => {
    receive([card('甲', { name: '丁' })], '甲');
    return name!;
  });
  control('ccPresetRename').click();
  // The names must stay as they are, so there is no change to wait for. This only lets the pending
  // promises run.
  await vi.advanceTimersByTimeAsync(0);
  expect(names()).toEqual(['丁']);
});

test('a card is deleted after a yes, but never the last one', async () => {
  vi.mocked(showCustomConfirm).mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  const press = async () => {
    control('ccPresetDelete').click();
    await vi.advanceTimersByTimeAsync(0);
    return names();
  };
  expect(await press()).toEqual(['甲', '乙']);
  expect(await press()).toEqual(['乙']);
  expect(showCustomConfirm).toHaveBeenLastCalledWith('确定删除人设「甲」？\n\n删掉之后没办法恢复。', '确认', {
    plain: true,
  });
  // With one card left, the form shows the alert and returns before it asks, so a third answer
  // isn't needed.
  expect(await press()).toEqual(['乙']);
  expect(showCustomAlert).toHaveBeenLastCalledWith('至少要保留一套人设。', '无法删除');
});
