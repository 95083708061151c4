import { beforeEach, expect, test, vi } from 'vitest';
import { control, fakePanel, fire, leave, type } from '../../test/fake-panel.ts';
import { emptyStore, values } from '../../test/memory-store.ts';
import { state } from '../state/app-state.ts';
import { switchCard } from '../state/cards/index.ts';
import { changes } from '../state/changes.ts';
import { DEFAULT_CHARACTER_CARD } from '../state/persona/default-card.ts';
import type { CardEntry } from '../state/records.ts';
import { showCustomAlert, showCustomConfirm } from '../ui/dialogs.ts';
import { flushAutoSave } from './auto-save.ts';
import { startPersonaForm } from './persona-form.ts';

vi.mock('../ui/dialogs.ts', () => ({ showCustomAlert: vi.fn(), showCustomConfirm: vi.fn() }));
vi.mock('../ui/fill-select.ts', () => ({ fillSelect() {} }));
vi.stubGlobal('location', new URL('file:///index.html'));
vi.useFakeTimers();

const card = (id: string, changed: Partial<CardEntry> = {}): CardEntry => {
  return { id, name: id, title: '', worldSetting: `${id} 的世界`, characterPrompt: '', greeting: '', ...changed };
};

/** Another device brings a new list. */
function receive(cards: CardEntry[], currentCardId: string) {
  Object.assign(state, { characterCards: cards, currentCardId });
  changes.cards.call();
}

startPersonaForm(fakePanel());

beforeEach(() => {
  emptyStore();
  receive([card('甲'), card('乙')], '甲');
});

const stored = () => JSON.parse(values.get('ostrel_open_character_cards') ?? 'null');

test('an edit goes into the card in the form, also when another device makes a different one current', () => {
  type('ccName', '甲一');
  receive([card('甲'), card('乙')], '乙');
  expect(control('ccName').value).toBe('甲一');
  vi.advanceTimersByTime(300);
  expect(stored()).toEqual([card('甲', { name: '甲一' }), card('乙')]);
  leave('ccName');
  vi.advanceTimersByTime(300);
  expect(control('ccName').value).toBe('乙');
});

test('only the edited field is written; the others follow what another device writes', () => {
  type('ccName', '甲一');
  receive([card('甲', { name: '甲二', worldSetting: '新的世界' }), card('乙')], '甲');
  expect(control('ccWorldSetting').value).toBe('新的世界');
  leave('ccName');
  flushAutoSave();
  expect(stored()[0]).toEqual(card('甲', { name: '甲一', worldSetting: '新的世界' }));
});

test('the choice of another card first saves what was typed', () => {
  type('ccGreeting', '你来了 ');
  switchCard('乙');
  expect(stored()[0]).toEqual(card('甲', { greeting: '你来了' }));
  expect(control('ccWorldSetting').value).toBe('乙 的世界');
  vi.advanceTimersByTime(300);
  expect(stored()[1]).toEqual(card('乙'));
});

test('a pause takes nothing away from who goes on typing', () => {
  type('ccWorldSetting', '第一段\n\n');
  vi.advanceTimersByTime(300);
  expect(stored()[0].worldSetting).toBe('第一段');
  expect(control('ccWorldSetting').value).toBe('第一段\n\n');
});

test('once it is saved, a text gives way to what another device writes, and leaving the field undoes nothing', () => {
  type('ccGreeting', '在电脑上写的 ');
  vi.advanceTimersByTime(300);
  receive([card('甲', { greeting: '后来在手机上写的' }), card('乙')], '甲');
  expect(control('ccGreeting').value).toBe('后来在手机上写的');
  leave('ccGreeting');
  vi.advanceTimersByTime(300);
  expect(state.characterCards[0]!.greeting).toBe('后来在手机上写的');
});

test('after a yes the default card replaces what the form showed, also over an edit that still waits', async () => {
  const reset = async (isSure: boolean) => {
    vi.mocked(showCustomConfirm).mockResolvedValueOnce(isSure);
    fire('resetCharacterBtn', 'click');
    await vi.advanceTimersByTimeAsync(300);
    return stored();
  };
  type('ccName', '甲一');
  expect(await reset(false)).toEqual([card('甲', { name: '甲一' }), card('乙')]);
  type('ccName', '甲二');
  receive([card('甲'), card('乙')], '乙');
  leave('ccName');
  expect(await reset(true)).toEqual([{ id: '甲', ...DEFAULT_CHARACTER_CARD }, card('乙')]);
});

test('the preview has every character of the card, and stands in for an empty name', () => {
  type('ccName', ' ');
  type('ccCharacterPrompt', '**不**是 <b>标记</b> ');
  fire('previewPromptBtn', 'click');
  const { title } = DEFAULT_CHARACTER_CARD;
  const text = `# 世界观设定\n甲 的世界\n\n# 角色卡\n角色名：欧丝翠\n称号：${title}\n**不**是 <b>标记</b>\n\n（说明`;
  expect(showCustomAlert).toHaveBeenCalledWith(expect.stringContaining(text), '角色卡生成的 System Prompt', {
    plain: true,
  });
  flushAutoSave();
  expect(stored()[0].name).toBe('未命名');
});
