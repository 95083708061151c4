/*
 * Checks how the trace of a turn is recorded, stored with the user's message and dropped from
 * memory. Turns are driven by hand through `begin`, `emit`, `keep` and `end`; `keep` has to leave
 * a complete trace in the message, because that is when it gets saved. Later steps of the agent go
 * to the trace in memory and reach the message when `finishTurnTrace` stores it again.
 */
import { beforeEach, expect, test } from 'vitest';
import { message } from '../../../test/messages.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { finishTurnTrace, recordTurnTool, turnTrace, turnTraceChanged, updateTurnTool } from './trace.ts';
import { Turn } from './turn.ts';

let conversation: Conversation;

beforeEach(() => {
  conversation = { id: 'c', messages: [message('asked', 'user')] };
  state.conversations = [conversation];
});

/** A whole turn with one thought. */
function take(asked: ChatMessage, reply = message(`${asked.id}-reply`, 'ai')) {
  const turn = new Turn(asked, 'c');
  turn.begin();
  turn.emit({ type: 'reasoning', text: asked.id });
  turn.keep(reply, conversation);
  turn.end();
}

test('the thoughts stay with the question, in the order in which they came', () => {
  const asked = conversation.messages[0]!;
  const turn = new Turn(asked, 'c');
  turn.begin();
  // Both pieces belong to stage 1 and become one entry. Its text loses the leading blanks, while
  // the joined `reasoning` keeps them. One counter numbers all entries, hence `think-1`,
  // `phase-2`, `think-3`.
  turn.emit({ type: 'reasoning', text: '\n\n 先查', phase: 1 });
  turn.emit({ type: 'reasoning', text: ' 时刻表', phase: 1 });
  turn.emit({ type: 'phase', phase: { index: 1, title: '旁白', text: '她翻开本子。', state: 'ok' } });
  turn.emit({ type: 'reasoning', text: '来得及', phase: 2 });
  turn.keep(message('reply', 'ai'), conversation);
  // The caller saves the message at this moment.
  const saved = JSON.stringify(asked.turnTrace);
  turn.end();

  // A change made by `end` would come too late for the save.
  expect(JSON.stringify(asked.turnTrace)).toBe(saved);
  const stored = JSON.parse(saved);
  expect(stored).toMatchObject({ done: true, reasoning: '\n\n 先查 时刻表来得及', tools: [] });
  expect(stored.timeline).toMatchObject([
    { kind: 'reasoning', id: 'think-1', phase: 1, text: '先查 时刻表' },
    { kind: 'phase', id: 'phase-2', ref: { title: '旁白', text: '她翻开本子。' } },
    { kind: 'reasoning', id: 'think-3', phase: 2, text: '来得及' },
  ]);
});

test('the agent’s steps after a reply are kept with the question, and screens hear of them', () => {
  take(conversation.messages[0]!, message('reply', 'ai', { toolCalls: [] }));
  const changed: string[] = [];
  const leave = turnTraceChanged.add((messageId) => void changed.push(messageId));
  const step = recordTurnTool('asked', { title: '读取文件', state: 'running' });
  updateTurnTool(step, { state: 'ok' });
  leave();
  // The message has its own list of tools, copied before this step was recorded, so the step has
  // to be stored anew.
  finishTurnTrace('c', 'asked');
  expect(conversation.messages[0]!.turnTrace).toMatchObject({ tools: [{ title: '读取文件', state: 'ok' }] });
  expect(changed).toEqual(['asked', 'asked']);
  expect(recordTurnTool('nobody', {})).toBe(null);
});

test('old traces leave the memory and are read from their messages; one of a running turn stays', () => {
  // This turn isn't ended, so its trace must survive although it is older than the 200 that
  // follow.
  const slow = new Turn(message('slow', 'user'), 'c');
  slow.begin();
  const asked = Array.from({ length: 200 }, (_, at) => message(`m${at}`, 'user'));
  // With a copy, whatever the turns add to the conversation stays out of `asked`, which the loop
  // walks through.
  conversation.messages = [...asked];
  for (const each of asked) take(each);
  expect(asked.map(turnTrace).map((trace) => trace?.reasoning)).toEqual(asked.map(({ id }) => id));
  // Null means that the trace has left the memory. For a trace still there, the probe also records
  // a step.
  const isKnown = (id: string) => recordTurnTool(id, {}) !== null;
  // With `KEPT_TRACES` at 50, far fewer than the 200 may remain; the looser bound doesn't tie the
  // test to the exact limit.
  expect(asked.filter(({ id }) => isKnown(id)).length).toBeLessThan(100);
  expect([isKnown('m199'), isKnown('slow')]).toEqual([true, true]);
});
