/*
 * Sends texts through the composer's own functions into the real state, while the request for a
 * reply is mocked and its calls show what was sent. The tests depend on their order: the first
 * creates the conversation that later ones read, and the open conversation carries over. The
 * record of recent submissions is shared too, so each test uses its own texts; one repeated within
 * 900 ms on the same channel would be refused.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { handleUserInput } from '../../chat/turn/answer.ts';
import { showWaitingReplies } from '../../chat/turn/deliver.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { openUnsent } from '../../state/unsent.ts';
import { elements } from '../../ui/elements.ts';
import { closeOverlay, openDraft, openOverlay, view } from '../../state/view.ts';
import { UNTITLED } from '../lifecycle/auto-title.ts';
import { claimMessageSubmission, processVoiceInput, startComposer, submitText, takeSpokenWords } from './composer.ts';
import { attachPicture } from './picture.ts';
import { startPictureInput } from './picture-input.ts';

vi.mock('../../chat/turn/answer.ts', () => ({ handleUserInput: vi.fn() }));
vi.mock('../../chat/turn/deliver.ts', () => ({ showWaitingReplies: vi.fn() }));
vi.mock('../../base/layout.ts', () => ({ isNarrow: () => false }));

afterEach(() => void vi.useRealTimers());

test('the first message begins the conversation to which the next ones go', async () => {
  submitText('今天想去海边走走');
  submitText(' 带什么好呢 ');
  const [conversation, ...others] = state.conversations;
  expect(others).toEqual([]);
  // The title is set asynchronously after `submitText` has returned, so it is polled.
  await expect.poll(() => conversation!.title).not.toBe(UNTITLED);
  expect(conversation).toMatchObject({ title: '今天想去海边走走', cardId: '', modelPair: null });
  expect(conversation!.messages.map(({ role, text }) => `${role} ${text}`)).toEqual([
    'user 今天想去海边走走',
    'user 带什么好呢',
  ]);
  expect(state.currentConversationId).toBe(conversation!.id);
  expect(vi.mocked(handleUserInput).mock.lastCall).toEqual([conversation!.messages[1], conversation]);
});

test('the first message of a draft leads straight into its conversation', () => {
  openDraft();
  // Collects the chat view at each change, so a detour through another view would show up as an
  // additional entry.
  const shown: (typeof view.chat)[] = [];
  const stop = changes.view.add(() => shown.push(view.chat));
  const before = state.conversations.length;
  submitText('山里下雪了吗');
  stop();
  expect([shown, state.conversations.length - before]).toEqual([['conversation'], 1]);
});

test('a reply that still waits for its voice shows before the next message is there, which would overtake it', () => {
  const { messages } = state.conversations[0]!;
  const seen: number[] = [];
  // Notes the length at the moment of the call. `postMessage` has to show waiting replies before
  // it pushes the message, or this would already be one higher.
  vi.mocked(showWaitingReplies).mockImplementationOnce(() => void seen.push(messages.length));
  const before = messages.length;
  submitText('还有别的吗');
  expect([...seen, messages.length]).toEqual([before, before + 1]);
});

test('what was said is sent also where the open conversation is gone, and the speaker hears whether it was', () => {
  // An id that matches no conversation makes `sendMessage` begin a new one. Of the three calls,
  // the second is refused as a repeat on the voice channel, and the third is blank.
  state.currentConversationId = 'gone';
  expect([processVoiceInput('雨停了吗'), processVoiceInput('雨停了吗'), processVoiceInput(' ')]).toEqual([
    true,
    false,
    false,
  ]);
  expect(state.conversations[0]!.messages).toMatchObject([{ text: '雨停了吗' }]);
});

test('what was said waits in its field while the user looks at something else', () => {
  openOverlay('settings');
  takeSpokenWords('明天再说', openUnsent());
  expect([view.overlay, document.querySelector<HTMLTextAreaElement>('#textInput')!.value]).toEqual([
    'settings',
    '明天再说',
  ]);
  closeOverlay();
});

test('the composer shows that a picture is being read, until it is there or has failed', async () => {
  startPictureInput(() => {});
  const chip = document.querySelector('#composerImagePreview')!;
  const isShown = () => !chip.classList.contains('hidden');
  // Not awaited yet, because the preview must be seen while the reading is still under way.
  const reading = attachPicture(new File([], '海.txt', { type: 'text/plain' }));
  expect([isShown(), chip.querySelector('[aria-label="正在读取图片"]')]).toEqual([true, expect.anything()]);
  await expect(reading).rejects.toThrow('请选择图片文件');
  expect(isShown()).toBe(false);
});

test('the same text at once again is an accident, later it is meant', () => {
  vi.useFakeTimers();
  expect(claimMessageSubmission('嗯')).toBe(true);
  expect(claimMessageSubmission(' 嗯 ')).toBe(false);
  expect(claimMessageSubmission('嗯', 'voice')).toBe(true);
  // At exactly 900 ms the old entry is dropped, since the comparison is `>=`. Moving the system
  // clock back must not matter, because the age is measured with `performance.now()`.
  vi.advanceTimersByTime(900);
  vi.setSystemTime('2020-01-01');
  expect(claimMessageSubmission('嗯')).toBe(true);
});

test('a key is no message, and no part of the next one', async () => {
  startComposer();
  const input = (view.chat === 'home' ? elements.initialTextInput : elements.textInput) as HTMLTextAreaElement;
  const sent = (text: string) => {
    vi.mocked(handleUserInput).mockClear();
    // Setting the value fires no input event; `submit` finds the text because it reads the fields
    // again before sending.
    input.value = text;
    input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
    return vi.mocked(handleUserInput).mock.calls.map(([message]) => message.text);
  };
  // The key is recognised after trimming, so the spaces and the line break around it don't let it
  // through. The field ends up empty, unlike after a refused submission, which puts the text back.
  expect([sent(' sk-0123456789abcdef0123\n'), input.value]).toEqual([[], '']);
  await expect.poll(() => document.body.textContent).toContain('没有发出去');
  // Hyphens and digits alone don't make a key: this text is sent as usual.
  expect(sent('tp-link-archer-ax3000-v2')).toEqual(['tp-link-archer-ax3000-v2']);
});
