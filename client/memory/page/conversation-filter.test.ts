/*
 * Follows the filter button of the memory page through its states: no conversation, a default one,
 * a chosen one and a chosen one that is deleted. The list is built from `state.conversations` at
 * each click on the button, while the label follows the change signals, so the test calls
 * `changes.conversations` after each new list.
 */
import { expect, test, vi } from 'vitest';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { enterPage } from '../../state/view.ts';
import { elements } from '../../ui/elements.ts';
import { loadMemoryTierConfig } from '../tiers/config.ts';
import { startConversationFilter } from './conversation-filter.ts';

const conversation = (id: string, title: string) => ({ id, title, messages: [] });

test('the memory page shows one conversation, and the user chooses which', () => {
  const chosen = vi.fn();
  startConversationFilter(chosen);
  const button = elements.memoryPage!.querySelector<HTMLElement>('.toolbar > :first-child')!;
  const list = elements.conversationMoveList!;

  state.conversations = [];
  enterPage('memory');
  expect([button.textContent.trim(), button.title]).toEqual(['暂无对话', '选择一段对话，只看它的内容']);
  button.click();
  expect(list.textContent).toBe('还没有对话。');

  state.conversations = [conversation('a', '雾港'), conversation('b', '<b>雨</b>'), conversation('c', '')];
  changes.conversations.call();
  expect([button.textContent.trim(), button.title]).toEqual(['雾港', '只看：雾港']);
  button.click();
  const rows = [...list.querySelectorAll('button')];
  // Markup in a title is shown as plain text, and an empty title gets a substitute.
  expect(rows.map((row) => row.textContent.trim())).toEqual(['雾港', '<b>雨</b>', '未命名对话']);
  // Only the row of the current conversation can be reached with Tab.
  expect(rows.map(({ tabIndex }) => tabIndex)).toEqual([0, -1, -1]);
  rows[1]!.click();
  expect(chosen).toHaveBeenCalledOnce();
  expect([button.title, loadMemoryTierConfig().last_conv_id]).toEqual(['只看：<b>雨</b>', 'b']);

  // Tab leads to the chosen conversation.
  button.click();
  expect([...list.querySelectorAll('button')].map(({ tabIndex }) => tabIndex)).toEqual([-1, 0, -1]);

  // The remembered id `b` no longer exists, so the filter falls back to `a`.
  state.conversations = state.conversations.filter(({ id }) => id !== 'b');
  changes.conversations.call();
  expect(button.title).toBe('只看：雾港');
});
