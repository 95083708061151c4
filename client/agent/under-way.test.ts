/*
 * Checks how a run learns whether another page has its task, with a stubbed fetch answering as the
 * server. Each test starts from an emptied store, one conversation and a new run. It then calls
 * confirmTask and reads the outcome from run.over.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { AT_WORK_MS } from '../../common/protocol/relay.ts';
import { emptyStore } from '../../test/memory-store.ts';
import { message } from '../../test/messages.ts';
import { parts } from '../platform/store/index.ts';
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import type { Conversation } from '../state/records.ts';
import { AgentRun } from './run.ts';
import { confirmTask, noteTasks } from './under-way.ts';

const ask = vi.fn<typeof fetch>();
let conversation: Conversation;
let run: AgentRun;

beforeAll(noteTasks);
beforeEach(async () => {
  // Claims lapse by Date.now(), so only the clock is faked and real timers keep running.
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.stubGlobal('location', new URL('http://localhost/'));
  vi.stubGlobal(
    'fetch',
    ask.mockReset().mockImplementation(async () => Response.json({ ok: true, elsewhere: [] })),
  );
  emptyStore();
  conversation = { id: 'c', messages: [message('u', 'user')] };
  state.conversations = [conversation];
  run = new AgentRun({ conversationId: 'c', messageId: 'u' });
});
afterEach(() => {
  run.end();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('of two pages that begin the same task, the second leaves it alone', async () => {
  ask.mockImplementation(async () => Response.json({ ok: true, elsewhere: ['u'] }));
  await confirmTask(run);
  expect(run.over.aborted).toBe(true);
  expect(conversation.underWay).toBeUndefined();
});

test.each<[what: string, isOver: boolean, meanwhile: () => void]>([
  ['nobody else has touched it', false, () => {}],
  ['another page has finished it', true, () => delete conversation.underWay],
  ['another page is at work on it', true, () => (conversation.underWay = { ...conversation.underWay!, page: 'other' })],
  ['the server is out of reach', false, () => ask.mockRejectedValue(new TypeError('Failed to fetch'))],
])('after a silence, a page knows before its next step that %s', async (_, isOver, meanwhile) => {
  await confirmTask(run);
  run.think();
  // One request is confirmTask's; noteRuns sends the other without awaiting it, hence the wait.
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(2));
  // Steps that follow each other don't wait for the server.
  await confirmTask(run);
  expect(ask).toHaveBeenCalledTimes(2);

  // A claim holds only while Date.now() is below its end, so moving on by exactly AT_WORK_MS ends
  // it.
  vi.advanceTimersByTime(AT_WORK_MS);
  vi.spyOn(parts, 'refresh').mockImplementation(async () => {
    meanwhile();
    changes.conversations.call();
    return true;
  });
  // With the server out of reach, tellServer never gets to the refresh, so that failure is set up
  // beforehand. The other page's changes must land inside the refresh, before the claim is
  // renewed.
  if (!isOver) meanwhile();
  await confirmTask(run);
  expect(run.over.aborted).toBe(isOver);
});
