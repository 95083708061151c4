import { beforeEach, expect, test, vi } from 'vitest';
import { emptyStore, values } from '../../test/memory-store.ts';
import { state } from '../state/app-state.ts';
import { switchCard } from '../state/cards/index.ts';
import { changes } from '../state/changes.ts';
import type { CardEntry } from '../state/records.ts';
import { startPersonaForm } from './persona-form.ts';

vi.mock('../platform/store/index.ts', () => import('../../test/memory-store.ts'));
vi.stubGlobal('location', new URL('file:///index.html'));
vi.stubGlobal('Option', class {});
vi.useFakeTimers();

class Control extends EventTarget {
  value = '';
  replaceChildren() {}
}
const controls = new Map<string, Control>();
const control = (id: string) => controls.get(id) ?? controls.set(id, new Control()).get(id)!;

function type(id: string, text: string) {
  control(id).value = text;
  control(id).dispatchEvent(new Event('input'));
}
const leave = (id: string) => control(id).dispatchEvent(new Event('blur'));

const card = (id: string, changed: Partial<CardEntry> = {}): CardEntry => {
  return { id, name: id, title: '', worldSetting: `${id} 的世界`, characterPrompt: '', greeting: '', ...changed };
};

/** Another device brings a new list. */
function receive(cards: CardEntry[], currentCardId: string) {
  Object.assign(state, { characterCards: cards, currentCardId });
  changes.cards.call();
}

startPersonaForm({ getElementById: (id) => control(id) as unknown as HTMLElement });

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
  expect(control('ccName').value).toBe('乙');
});

test('only the edited field is written; the others follow what another device writes', () => {
  type('ccName', '甲一');
  receive([card('甲', { name: '甲二', worldSetting: '新的世界' }), card('乙')], '甲');
  expect(control('ccWorldSetting').value).toBe('新的世界');
  leave('ccName');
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
