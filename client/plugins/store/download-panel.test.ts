/*
 * Changes download tasks and checks what the panel then draws, which buttons it offers, and when
 * it opens or leaves. `begin` adds a task, patches it and lets enough fake time pass for the
 * throttled drawing; the tests then read the rows, the head or `isOpen`. The panel is started once
 * and keeps its state between tests, so leftover tasks are ended and dropped before each one, and
 * a test that folds the panel has to unfold it again.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { byId } from '../../ui/elements.ts';
import type { MarketEntry } from './catalog/entry.ts';
import { startDownloadPanel } from './download-panel.ts';
import { dlDropFinished, dlTaskNew, dlTaskPatch, dlTasks, type DownloadTask } from './tasks.ts';

const panel = document.getElementById('marketDlPanel')!;
/**
 * Runs of white space from the indented templates shrink to one space, so expected texts can stay
 * on one line.
 */
const words = (element: Element | null) => element?.textContent?.replace(/\s+/g, ' ').trim();
const MB = 2 ** 20;

/** Waits until the panel is drawn, but not until it leaves. */
const drawn = () => vi.advanceTimersByTime(500);

let isOpen = false;
beforeAll(() => {
  // happy-dom has no popovers.
  panel.togglePopover = (force) => (isOpen = force === true);
  startDownloadPanel();
});
beforeEach(() => {
  vi.useFakeTimers();
  for (const task of dlTasks.values()) task.phase = 'done';
  dlDropFinished();
  drawn();
});

function begin(change: Partial<DownloadTask> = {}, name = '许愿瓶') {
  const task = dlTaskNew({ id: name, name } as MarketEntry);
  dlTaskPatch(task, change);
  drawn();
  return task;
}

test.each<[Partial<DownloadTask>, string, string[], string]>([
  [{}, '准备中…', ['停止'], '100% is-endless'],
  [
    { phase: 'download', note: '（1/2）星纸', got: 1.5 * MB, tot: 3 * MB },
    '下载 50% （1/2）星纸 · 1.5 MB / 3.0 MB',
    ['停止'],
    '50%',
  ],
  [{ phase: 'download', note: '星纸' }, '下载中 · 已下 0 KB 星纸 · 已下 0 KB', ['停止'], '100% is-endless'],
  // The index may have named too small a size.
  [{ phase: 'download', note: '星纸', got: 4 * MB, tot: 3 * MB }, '下载 100% 星纸 · 4.0 MB / 3.0 MB', ['停止'], '100%'],
  [{ phase: 'install', note: '星纸' }, '安装中… 星纸', ['停止'], '100% is-endless'],
  [{ phase: 'uninstall' }, '卸载中…', ['移掉'], '100% is-endless'],
  [{ phase: 'done', note: '已安装' }, '✅ 已完成 已安装', ['卸载', '移掉'], '100%'],
  [{ phase: 'error', note: '<b>坏了</b>' }, '❌ 失败 <b>坏了</b>', ['移掉'], '100%'],
  [{ phase: 'stopped', note: '已停止' }, '⏹ 已停止 已停止', ['继续', '移掉'], '100%'],
])('a row of %o', (change, text, actions, bar) => {
  begin(change);
  const row = panel.querySelector('.dl-row')!;
  const buttons = [...row.querySelectorAll('button')];
  // Only the end of a label is compared, so 移掉 also fits 从列表移掉：许愿瓶. The lists have to agree in
  // length and order.
  expect(buttons.map((button) => button.getAttribute('aria-label'))).toEqual(
    actions.map((action) => expect.stringMatching(new RegExp(`${action}：许愿瓶$`))),
  );
  for (const button of buttons) button.remove();
  // The note with tags has to appear letter for letter; read as markup, it would leave only 坏了.
  expect(words(row)).toBe(`许愿瓶 ${text}`);
  const meter = row.querySelector('.meter')!;
  const { width } = meter.querySelector('span')!.style;
  expect(`${width}${meter.matches('.is-endless') ? ' is-endless' : ''}`).toBe(bar);
});

test('the head counts, clears what has ended, and folds the rows', () => {
  begin();
  expect(byId('marketDlClear')!.hidden).toBe(true);
  begin();
  begin({ phase: 'error' }, '星纸');
  expect(words(byId('marketDlCount'))).toBe('2 个进行中 · 1 个已结束');
  byId('marketDlCaret')!.click();
  expect([words(byId('marketDlCaret')), byId('marketDlBody')!.hidden]).toEqual(['▸', true]);
  // Folding draws within the click, but clearing reaches the panel through the throttled drawing,
  // so time has to pass first.
  byId('marketDlClear')!.click();
  drawn();
  expect(words(byId('marketDlCount'))).toBe('2 个进行中');
  byId('marketDlCaret')!.click();
  expect([words(byId('marketDlCaret')), byId('marketDlBody')!.hidden]).toEqual(['▾', false]);
});

test('hidden by the user, the panel comes back with the next install', () => {
  const task = begin();
  expect(isOpen).toBe(true);
  byId('marketDlHide')!.click();
  // Hiding notes the highest task number. A patch keeps that number, so the panel stays away; the
  // next task has a higher one and brings both rows back.
  dlTaskPatch(task, { phase: 'install' });
  drawn();
  expect(isOpen).toBe(false);
  begin();
  expect([isOpen, panel.querySelectorAll('.dl-row').length]).toEqual([true, 2]);
});

test.each<[string, boolean, Partial<DownloadTask>, (() => void)?]>([
  ['once all is well', false, { phase: 'done' }],
  ['nor while something runs', true, { phase: 'install' }],
  ['nor when something failed', true, { phase: 'error' }],
  ['nor when a plug-in didn’t start', true, { phase: 'done', warning: '但没能启动' }],
  ['nor under the pointer', true, { phase: 'done' }, () => panel.dispatchEvent(new Event('pointerenter'))],
  ['nor with the focus inside', true, { phase: 'done' }, () => byId('marketDlHide')!.focus()],
])('the panel leaves by itself %s', (_, stays, change, use) => {
  // A task that went well stands beside the changed one: a single task that runs, failed or warns
  // must be enough to keep the panel.
  begin({ phase: 'done' });
  begin(change, '星纸');
  use?.();
  vi.advanceTimersByTime(60_000);
  expect(isOpen).toBe(stays);
  if (!use) return;
  panel.dispatchEvent(new Event('pointerleave'));
  byId('marketDlHide')!.blur();
  // When the pointer or the focus leaves, the eight seconds start anew, so after two the panel
  // still stands.
  vi.advanceTimersByTime(2000);
  expect(isOpen).toBe(true);
  vi.advanceTimersByTime(60_000);
  expect(isOpen).toBe(false);
});

test('however fast a download reports, the panel is drawn eight times a second', async () => {
  const task = begin({ phase: 'download', tot: 1000 });
  const seen = new Set<string | undefined>();
  for (let got = 0; got < 1000; got += 1) {
    dlTaskPatch(task, { got });
    vi.advanceTimersByTime(1);
    seen.add(words(panel.querySelector('.dl-title > span')));
  }
  // Eight drawings a second are 125 ms apart, so `got` grows by 125 of 1000 and each shows another
  // percentage. With the text from the start, that makes nine.
  expect(seen.size).toBe(9);
});
