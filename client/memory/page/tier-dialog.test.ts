/*
 * Works the memory tier dialog as a user would: helpers find the drawn controls in its body and
 * send them change and keydown events, and the legend and handles then show the outcome. Before a
 * test the store is emptied, automatic memory turned on and the dialog opened, so it starts from
 * the default 200,000 idle and 250,000 warm of 1,000,000 tokens. The dialog shows a draft, so
 * stored sizes are checked separately through loadMemoryTierConfig.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { emptyStore } from '../../../test/memory-store.ts';
import { state } from '../../state/app-state.ts';
import { elements } from '../../ui/elements.ts';
import { loadMemoryTierConfig, saveMemoryTierConfig } from '../tiers/config.ts';
import { closeMemoryTierSettings, openMemoryTierSettings } from './tier-dialog.ts';

const body = elements.memoryTierBody!;
const select = () => body.querySelector('select')!;
/**
 * Null while a total from the list is chosen, as the number field isn't drawn then.
 */
const customTotal = () => body.querySelector('input');
const legend = () => [...body.querySelectorAll('.tier-legend strong')].map((size) => size.textContent);
const handles = () => [...body.querySelectorAll<HTMLElement>('[role="slider"]')];
const text = (selector: string) => body.querySelector(selector)!.textContent.replace(/\s+/g, ' ').trim();

/**
 * Assigning a value fires no event in the DOM, so the change has to be sent by hand, here and in
 * typeTotal.
 */
function choose(label: string) {
  select().value = [...select().options].find((option) => option.text === label)!.value;
  select().dispatchEvent(new Event('change'));
}

function typeTotal(total: string) {
  customTotal()!.value = total;
  customTotal()!.dispatchEvent(new Event('change'));
}

const press = (handle: HTMLElement, key: string, times = 1) => {
  for (let at = 0; at < times; at += 1) handle.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
};

const saved = vi.fn();

beforeEach(() => {
  emptyStore();
  saved.mockClear();
  state.settings.autoMemory = true;
  openMemoryTierSettings(saved);
});

test('shows how the context is shared out, and keeps the shares in another one', () => {
  expect(select().value).toBe('1000000');
  expect(legend()).toEqual(['20万', '25万', '55万']);
  expect(text('.tier-ends')).toBe('0 100万（模型上下文 1,000,000 tokens，其余为空闲预留）');

  choose('128k');
  // The second handle stands at the end of the warm tier: 25,600 idle plus 32,000 warm is 57,600.
  expect(handles().map((handle) => handle.getAttribute('aria-valuenow'))).toEqual(['25600', '57600']);

  choose('自定义');
  expect(customTotal()!.value).toBe('128000');
  typeTotal('999');
  expect(legend()).toEqual(['2.6万', '3.2万', '7万']);
  // Rounded down to 150,000, which turns 25,600 into 30,000 and 32,000 into 37,500, shown as 3.8万.
  typeTotal('150000.9');
  expect(legend()).toEqual(['3万', '3.8万', '8.3万']);
  // A total from the list is no longer a custom one.
  typeTotal('200000');
  expect([select().value, customTotal()]).toEqual(['200000', null]);
});

test('arrow keys move a handle as far as there is room, and nothing is stored before it is saved', () => {
  const [idle, warm] = handles();
  // A press moves 1% of the total, here 10,000 tokens: idle reaches 0 after 20 of the 25, and warm
  // fills the context after 75 of the 80.
  press(idle!, 'ArrowLeft', 25);
  press(warm!, 'ArrowRight', 80);
  expect(legend()).toEqual(['0', '100万', '0']);
  press(idle!, 'ArrowRight');
  expect(legend()).toEqual(['0', '100万', '0']);
  closeMemoryTierSettings();
  expect(loadMemoryTierConfig()).toMatchObject({ idle_tokens: 200_000, warm_tokens: 250_000 });

  openMemoryTierSettings(saved);
  expect(legend()).toEqual(['20万', '25万', '55万']);
  press(handles()[1]!, 'ArrowLeft', 5);
  expect(saved).not.toHaveBeenCalled();
  elements.memoryTierSaveBtn!.click();
  expect(saved).toHaveBeenCalledOnce();
  expect(loadMemoryTierConfig()).toMatchObject({ idle_tokens: 200_000, warm_tokens: 200_000 });
});

test('opens with the stored sizes, whatever was typed last time, and offers the default ones', () => {
  closeMemoryTierSettings();
  saveMemoryTierConfig({ model_context_tokens: 150_000, idle_tokens: 0, warm_tokens: 50_000, last_conv_id: 'c' });
  openMemoryTierSettings(saved);
  // Refused as too small, but the field goes on showing 7, which must not survive the next
  // opening.
  typeTotal('7');
  closeMemoryTierSettings();
  openMemoryTierSettings(saved);
  expect([select().value, customTotal()!.value]).toEqual(['', '150000']);

  elements.memoryTierDefaultsBtn!.click();
  expect([select().value, customTotal(), ...legend()]).toEqual(['1000000', null, ...['20万', '25万', '55万']]);
  expect(loadMemoryTierConfig()).toMatchObject({ model_context_tokens: 150_000, last_conv_id: 'c' });
});

test('without memories that are written by themselves, there is no warm tier to size', () => {
  state.settings.autoMemory = false;
  openMemoryTierSettings(saved);
  expect(handles().map((handle) => handle.getAttribute('aria-label'))).toEqual(['空闲与温区分界']);
  // The 250,000 warm tokens go to the hot tier: 550,000 + 250,000 = 800,000.
  expect(legend()).toEqual(['20万', '已并入热区', '80万']);
  expect(text('.tier-hints > p')).toBe(
    '当前未在「设置 → 能力 → 记忆与检索」打开「记忆日记」：不做记忆压缩，温区不启用，分配的温记忆容量已并入热区。',
  );
});
