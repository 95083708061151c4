/*
 * Sends chat events through the real listeners and reads what reaches the mocked dialogs: the
 * titles, the abort signals and the button labels. The listeners are registered once for the whole
 * file, so the tests share them, together with the abort controller behind the notices, the
 * listeners of `visionField` and the recorded calls of the mocks. A test that counts calls
 * therefore clears them first or looks only at the latest ones.
 */
import { expect, test, vi } from 'vitest';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { VisionFailure } from '../chat/roleplay/vision.ts';
import { chatNotice } from '../chat/services.ts';
import { turnEvents, type TurnOutcome } from '../chat/turn/turn.ts';
import { state } from '../state/app-state.ts';
import type { ChatMessage } from '../state/records.ts';
import { showCustomAlert, showToast } from '../ui/dialogs.ts';
import { visionField } from '../ui/error-alert.ts';
import { offerToResend, startChatNotices } from './chat-notices.ts';
import { isAnsweredElsewhere, watchForAnswer } from './turns/elsewhere.ts';
import { markUnanswered } from './turns/live-turns.ts';

// Resolving to true stands for a press on the dialog's button, so the action behind an alert runs.
// The last test switches to false, so that the offer to send again is made but not carried out.
vi.mock('../ui/dialogs.ts', () => ({ showCustomAlert: vi.fn().mockResolvedValue(true), showToast: vi.fn() }));

/**
 * Gives a function, so that building the table of cases emits nothing; the event goes out only
 * when the test calls it.
 */
const end = (outcome: TurnOutcome, failure?: unknown) => () =>
  turnEvents.call({ conversationId: 'c', messageId: 'm', type: 'end', outcome, tools: false, failure });

startChatNotices();

/** No conversation is open. */
test.each<[string, () => unknown, string[]]>([
  ['a turn that failed', end('failed', new ClientApiError('RATE_LIMITED', '')), ['请求过于频繁']],
  [
    'a picture that no model could describe',
    end('failed', new VisionFailure(new Error('quota'), 'vl')),
    ['服务商额度不足'],
  ],
  [
    'a picture that the model refused',
    end('failed', new ClientApiError('BAD_REQUEST', 'unknown variant `image_url`', { imageHint: true })),
    ['当前模型看不了图片'],
  ],
  [
    'the same in place of an answer with another status',
    end('failed', new ClientApiError('UPSTREAM_UNAVAILABLE', 'image input is not supported', { imageHint: true })),
    ['当前模型看不了图片'],
  ],
  ['a turn that the user stopped', end('stopped'), []],
  ['a notice beside the reply', () => chatNotice.call({ title: '图片模式提示', message: '…' }), ['图片模式提示']],
])('the user reads once about %s', (_, happen, titles) => {
  vi.mocked(showCustomAlert).mockClear();
  happen();
  expect(vi.mocked(showCustomAlert).mock.calls.map(([, title]) => title)).toEqual(titles);
});

test('what a user can mend by another model for pictures leads to its choice', async () => {
  const led = vi.fn();
  visionField.add(led);
  end('failed', new VisionFailure(new Error('quota'), 'vl'))();
  end('failed', new ClientApiError('BAD_REQUEST', 'no'))();
  end('failed', new VisionFailure(new Error('not a multimodal model'), 'vl'))();
  end('failed', new ClientApiError('BAD_REQUEST', 'no', { imageHint: true }))();
  // The plain BAD_REQUEST has no `imageHint` and goes to the general error dialog, while the same
  // code with the hint leads to the choice of a model. The action runs after the dialog's promise
  // resolves, hence the wait.
  await vi.waitFor(() => expect(led).toHaveBeenCalledTimes(2));
});

test('a failure takes the place of the notice that came before the picture was sent', () => {
  chatNotice.call({ title: '图片模式提示', message: '…', isAboutVision: true });
  end('replied')();
  // Earlier alerts are still recorded, so only the last two count here.
  const signals = () =>
    vi
      .mocked(showCustomAlert)
      .mock.calls.slice(-2)
      .map(([, , options]) => options?.signal?.aborted);
  expect(signals().at(-1)).toBe(false);
  end('failed', new ClientApiError('BAD_REQUEST', 'no', { imageHint: true }))();
  // The failure aborts the signal of the earlier notice, then shows its own alert, which is given
  // no signal and so reads as undefined.
  expect(signals()).toEqual([true, undefined]);
});

test('a message that waits for a service can be sent again with its news, unless another page has it answered', () => {
  vi.mocked(showCustomAlert).mockResolvedValue(false);
  const message = (id: string, role: ChatMessage['role']): ChatMessage => ({ id, role, text: id, timestamp: '' });
  // A narrow page has closed the conversation.
  const messages = [message('u', 'user')];
  Object.assign(state, { conversations: [{ id: 'c', messages }], currentConversationId: null });
  const isOffered = () => {
    vi.mocked(showCustomAlert).mockClear();
    vi.mocked(showToast).mockClear();
    offerToResend('已添加');
    expect(vi.mocked(showToast).mock.calls.length + vi.mocked(showCustomAlert).mock.calls.length).toBe(1);
    return vi.mocked(showCustomAlert).mock.lastCall?.[2]?.confirmText === '重新发送';
  };
  watchForAnswer('u', true);
  markUnanswered('u');
  expect([isAnsweredElsewhere('u'), isOffered()]).toEqual([true, false]);
  watchForAnswer(null);
  expect(isOffered()).toBe(true);
  // Once the last message is no longer the user's, nothing waits, and a toast replaces the offer.
  messages.push(message('a', 'ai'));
  expect(isOffered()).toBe(false);
});
