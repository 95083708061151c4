/*
 * Checks what becomes of a reply that called tools, from being held back to being settled. Before
 * each test such a reply is held for the message `asked`; the tests then settle it, reopen its
 * conversation or hold it anew as already read, and compare the messages left in sight with the
 * pending state. The last test covers `lastSaid`, which has to look past the results of tools.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { message } from '../../../test/messages.ts';
import { state } from '../../state/app-state.ts';
import type { Conversation } from '../../state/records.ts';
import { switchConversation } from '../../state/view.ts';
import { AGENT_RESULT_HEADING } from '../../../common/agent-results.ts';
import { lastSaid } from './last-said.ts';
import { agentMarkPendingReply, holdToolReply, isPendingToolReply, settlePendingToolReply } from './tool-replies.ts';

vi.mock('../../base/layout.ts', () => ({ isNarrow: () => false }));

const toolCalls = [{ id: 't', name: 'read', args: {}, badArgs: false, raw: '' }];

let conversation: Conversation;

/** The conversation contains a hidden reply that called a tool. */
beforeEach(() => {
  const reply = message('reply', 'ai', { toolCalls });
  conversation = { id: 'c', messages: [message('asked', 'user'), reply] };
  state.conversations = [conversation, { id: 'other', messages: [] }];
  switchConversation('c');
  // Has to follow the switch, because opening a conversation drops its pending replies. Pending
  // replies outlive a test, but holding one for `asked` again replaces what was left.
  holdToolReply({ conversationId: 'c', messageId: 'asked' }, 'reply', false);
});

/**
 * Being pending is not the `hidden` flag: a reply that is held back appears here under its bare
 * id.
 */
const ids = () => conversation.messages.map(({ id, hidden }) => (hidden ? `${id} (hidden)` : id));

test.each([
  ['gives way to a better one', true, true, ['asked', 'reply (hidden)'], false],
  ['is shown when its tools brought something', false, true, ['asked', 'reply'], false],
  ['stays out of sight when they did not', false, false, ['asked', 'reply'], true],
])('a reply that asked for tools %s', (_, hasNewReply, succeeded, left, isPending) => {
  expect(isPendingToolReply('reply')).toBe(true);
  // Success is noted first, since settling reads it. With neither success nor a new reply, the
  // entry stays and keeps the reply out of sight.
  agentMarkPendingReply('asked', succeeded);
  settlePendingToolReply('asked', hasNewReply);
  expect([ids(), isPendingToolReply('reply')]).toEqual([left, isPending]);
});

test('a reply that the user has seen is never taken away', () => {
  switchConversation('other');
  // Opening `c` removes the entry, so settling finds nothing to hide.
  switchConversation('c');
  settlePendingToolReply('asked', true);
  expect([ids(), isPendingToolReply('reply')]).toEqual([['asked', 'reply'], false]);
});

test.each([
  [true, ['asked', 'reply (hidden)']],
  [false, ['asked', 'reply']],
])('what the user has read while it was typed goes only for a better reply (%s)', (hasNewReply, left) => {
  // Typed in the open conversation, the reply counts as read, so it is not reported as pending
  // although its entry exists.
  holdToolReply({ conversationId: 'c', messageId: 'asked' }, 'reply', true);
  expect(isPendingToolReply('reply')).toBe(false);
  settlePendingToolReply('asked', hasNewReply);
  expect([ids(), isPendingToolReply('reply')]).toEqual([left, false]);
});

test('what a task still brings after the next message is no answer to it', () => {
  const late = [
    message('t', 'tool', { hidden: true }),
    message(`${AGENT_RESULT_HEADING}\n好了`, 'ai', { hidden: true }),
  ];
  expect(lastSaid([message('asked', 'user'), ...late])?.id).toBe('asked');
  // Being hidden doesn't make a message a result: the reply that called the tools still counts as
  // the last word.
  expect(lastSaid([message('asked', 'user'), message('', 'ai', { hidden: true, toolCalls }), ...late])?.id).toBe('');
});
