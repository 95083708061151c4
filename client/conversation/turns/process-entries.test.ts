/*
 * Builds traces the way a running turn does, or reads them as if from a stored message, and checks
 * the rows, summaries and labels made from them. Fake time makes the durations exact. Stored data
 * may have any shape, so some cases feed in broken entries and expect rows or null instead of an
 * exception.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  appendTurnReasoning,
  beginTurnTrace,
  createTurnTrace,
  recordTurnPhase,
  recordTurnTool,
  turnTrace,
  updateTurnTool,
} from '../../chat/turn/trace.ts';
import { processArgEntries, processDurationLabel, processEntries, processSummary } from './process-entries.ts';

afterEach(() => void vi.useRealTimers());

function begunTrace() {
  // The trace is registered under the id that the tests later pass when they record a tool.
  const trace = createTurnTrace();
  beginTurnTrace('asked', trace);
  return trace;
}

/** A trace as it is read from a stored message. */
const storedTrace = (stored: unknown) =>
  turnTrace({ id: 'old', role: 'user', text: '', timestamp: '', turnTrace: stored });

test('a turn tells what happened in its order, and how long each step took', () => {
  vi.useFakeTimers();
  const trace = begunTrace();
  appendTurnReasoning(trace, '先看时刻表');
  const search = recordTurnTool('asked', {
    kind: 'search',
    title: '联网搜索',
    args: '{"query":"末班车","limit":5}',
    state: 'running',
  });
  vi.advanceTimersByTime(60_000);
  // The minute before this must not count: the step is expected to show 2.3s, not 62.3s.
  updateTurnTool(search, { resetTimer: true }); // the user has agreed
  vi.advanceTimersByTime(2300);
  expect(processSummary(trace, true)).toEqual(['已思考', '1 个进行中']);
  updateTurnTool(search, { state: 'ok', result: '22:40' });
  vi.advanceTimersByTime(500);
  // A result that comes after the end replaces the text but leaves the duration at 2.3s, without
  // the 500 ms in between.
  updateTurnTool(search, { result: '22:41' });
  appendTurnReasoning(trace, '来得及');

  const rows = () =>
    processEntries(trace, true).map(({ title, state, summary, duration }) =>
      [title, state, summary, duration].join(' '),
    );
  expect(rows()).toEqual(['思考 ok 先看时刻表 ', '联网搜索 ok  2.3s', '思考 running 来得及 ']);
  expect(processEntries(trace, true)[1]!.details()).toEqual([
    {
      label: '参数',
      args: [
        { key: 'query', value: '末班车' },
        { key: 'limit', value: '5' },
      ],
    },
    { label: '结果', text: '22:41' },
  ]);
  // The last thought counts as running until the trace is done; nothing else in the row has
  // changed.
  trace.done = true;
  expect(rows().at(-1)).toBe('思考 ok 来得及 ');
  expect(processSummary(trace, false)).toEqual(['1 个操作完成']);
  expect(processEntries(trace, false)).toHaveLength(1);
});

test('both stages of a reply can be read, and blank thoughts are none', () => {
  const trace = begunTrace();
  appendTurnReasoning(trace, '\n ', 1);
  // The text has 120 characters after its leading line break, so the summary is cut to 80 and an
  // ellipsis. The empty title gives way to one made from the index.
  recordTurnPhase(trace, { index: 1, title: '', text: `\n${'她翻开本子。'.repeat(20)}`, state: 'ok' });
  expect(processSummary(trace, true)).toEqual(['1 段阶段输出']);
  expect(processEntries(trace, true)).toMatchObject([
    { title: '第 1 阶段输出', summary: expect.stringMatching(/^.{80}…$/) },
  ]);
});

test('what was stored is drawn as far as it is sound', () => {
  const trace = begunTrace();
  recordTurnTool('asked', { title: '读取文件', state: 'running' });
  const stored = JSON.parse(JSON.stringify(trace));
  // Neither timeline entry can be drawn, so the row comes from the list of tools. A step stored
  // while running is expected back as stopped.
  expect(processEntries(storedTrace({ ...stored, timeline: [null, { kind: 'tool' }] })!, true)).toMatchObject([
    { title: '读取文件', state: 'stopped' },
  ]);
  const hostile = storedTrace({
    timeline: [
      { kind: 'phase', ref: { text: 7 } },
      { kind: 'reasoning', text: {} },
      { kind: 'tool', ref: { args: 5, rev: { toString: 1 } } },
    ],
  })!;
  expect(processEntries(hostile, true).map((entry) => [entry.summary, entry.details().length])).toEqual([
    ['7', 1],
    ['[object Object]', 0],
    ['', 1],
  ]);
  expect([null, 'x', {}, { timeline: 'x' }].map(storedTrace)).toEqual([null, null, null, null]);
});

// 119,700 ms are rounded to 120 seconds before they are split, which gives 2m0s and not 1m60s.
test.each([
  [99, ''],
  [250, '250ms'],
  [2300, '2.3s'],
  [12_400, '12s'],
  [75_000, '1m15s'],
  [119_700, '2m0s'],
  [Number.NaN, ''],
])('%d ms are shown as "%s"', (ms, label) => {
  expect(processDurationLabel(ms)).toBe(label);
});

test('arguments that are no object are shown whole', () => {
  expect(processArgEntries(' rm -rf ')).toEqual([{ key: '', value: 'rm -rf' }]);
  // Members of a list are named by their index; null shows as an empty value.
  expect(processArgEntries('[null,{"a":1}]')).toEqual([
    { key: '0', value: '' },
    { key: '1', value: '{"a":1}' },
  ]);
});
