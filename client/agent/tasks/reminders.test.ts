/*
 * Follows a due task through checkScheduledTasks, from the claim at the server to the message in a
 * conversation, with fetch, the model and the actions of tags mocked. Before each test the claim
 * is granted, the model answers, and one task is due beside a conversation with a single message;
 * a test that needs something else changes that before its check. What came of it is read from the
 * messages and from the tasks that are left. The last test goes the other way and watches how a
 * page tells of a reminder that it didn't write.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { ScheduledTask } from '../../../common/tasks.ts';
import { cutHistory, emptyStore, values } from '../../../test/memory-store.ts';
import { callAI } from '../../chat/roleplay/call-ai.ts';
import { speech } from '../../chat/services.ts';
import { askServer } from '../../platform/server/ask.ts';
import { state } from '../../state/app-state.ts';
import { loadConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { showInitialState, switchConversation } from '../../state/view.ts';
import { carryOut } from '../loop.ts';
import { checkScheduledTasks, followReminders, messageIdOf, reminded } from './reminders.ts';
import { cancelScheduledTask, listScheduledTasks } from './tasks.ts';

vi.mock('../../chat/roleplay/call-ai.ts');
vi.mock('../loop.ts');
const edition = vi.hoisted(() => ({ isPhone: false }));
// claimTask reads the constant at each claim, so a getter lets a single test play the phone app.
// The flag comes from vi.hoisted because vi.mock is moved above the imports and other
// declarations.
vi.mock('../../platform/edition.ts', async (original) =>
  Object.defineProperty({ ...(await original<object>()) }, 'HAS_EMBEDDED_SERVER', { get: () => edition.isPhone }),
);

const HOUR = 60 * 60_000;
const hello: ChatMessage = { id: 'm', role: 'user', text: '你好', timestamp: '' };
/** A moment ago. */
const DUE = Date.now() - 60_000;
/**
 * A minute late is within the half hour of LATE_MS, so by default no missed time is named. An
 * interval of 0 makes the task end with its reminder.
 */
const task = (id: string, nextAt = DUE, intervalMs = 0): ScheduledTask => ({
  id,
  content: `提醒我${id}`,
  intervalMs,
  nextAt,
  createdAt: 0,
});

/** The server's answer to each claim. */
const claim = vi.fn<(address: string, request: RequestInit) => Promise<Response>>();
/**
 * Three minutes outlast the 60 s that the model may take, so a slow model alone doesn't cost the
 * page its claim.
 */
const granted = async () => Response.json({ ok: true, holdsMs: 180_000 });
vi.stubGlobal('fetch', claim);

/**
 * The state outlives a test. Without clearing the current id first, a conversation opened earlier
 * could still count as the place where the user is.
 */
function have(tasks: ScheduledTask[], conversations: Partial<Conversation>[]) {
  emptyStore({ ostrel_open_tasks: tasks, ostrel_open_conversations: conversations });
  state.currentConversationId = null;
  loadConversations();
  showInitialState();
}
const texts = (id: string) => state.conversations.find((it) => it.id === id)?.messages.map(({ text }) => text);

// mockReset also drops implementations and answers still queued, so the defaults have to be set
// again each time.
beforeEach(() => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  claim.mockReset().mockImplementation(granted);
  vi.mocked(carryOut).mockClear();
  vi.mocked(callAI).mockReset().mockResolvedValue('该喝水啦。[表情:微笑]');
  have([task('喝水')], [{ id: 'old', updatedAt: '2026-01-01', messages: [hello] }]);
});

test('the persona reminds in her own words, and her tags act', async () => {
  // Due at this very moment is due: the check takes nextAt <= now.
  const nextAt = Date.now();
  have([task('喝水', nextAt)], [{ id: 'old', updatedAt: '2026-01-01', messages: [hello] }]);
  await checkScheduledTasks();
  expect(texts('old')).toEqual(['你好', '该喝水啦。']);
  expect(listScheduledTasks()).toEqual([]);
  expect(JSON.parse(claim.mock.calls[0]![1].body as string)).toMatchObject({ id: '喝水', nextAt });
  expect(vi.mocked(callAI).mock.calls[0]).toMatchObject([
    '（定时提醒任务）请以你的角色身份，用一两句话自然提醒我这件事，不要提及"定时任务"或"提醒"：提醒我喝水',
    { request: '提醒我喝水', conversation: { id: 'old' } },
  ]);
  // The message is stored without its tag, but carryOut gets the reply as the model gave it, since
  // it needs the tag to act on.
  expect(vi.mocked(carryOut).mock.calls).toEqual([
    [
      { conversationId: 'old', messageId: '' },
      { taggedText: '该喝水啦。[表情:微笑]', toolCalls: [] },
    ],
  ]);
});

// Seen from 18:20, a task of 18:00 is 20 minutes late, within the limit of 30, and names no time.
// Past the limit, the same day gives 今天, another day its date, and another year the year as well.
test.each<[string, string, told: string]>([
  ['some minutes late', '2026-01-05 18:00', ''],
  ['hours late', '2026-01-05 15:00', '今天 15:00'],
  ['days late', '2026-01-03 09:30', '1/3 09:30'],
  ['late since last year', '2025-12-30 09:30', '2025/12/30 09:30'],
])('a reminder that comes %s', async (_, due, told) => {
  // Without fake timers this mocks the date alone; timeouts go on as usual.
  vi.setSystemTime(new Date(2026, 0, 5, 18, 20));
  const places = [{ id: 'old', messages: [hello] }];
  const nextAt = new Date(due).getTime();
  have([task('开会', nextAt)], places);
  await checkScheduledTasks();
  const notice = vi.mocked(callAI).mock.calls[0]![0];
  expect(notice.split('：提醒我开会')[1]).toMatch(
    told ? new RegExp(`^（这本该在 ${told} 说.*现在是 1/5 18:20。`) : /^$/,
  );

  // After sleep, the network is often missing.
  vi.mocked(callAI).mockRejectedValue(new Error('offline'));
  // The first check has ended the task, so it must be stored again for the second.
  have([task('开会', nextAt)], places);
  await checkScheduledTasks();
  vi.useRealTimers();
  expect(texts('old')?.at(-1)).toBe(`${told ? `${told} 的提醒，现在才到` : '到时间了'}：提醒我开会`);
});

// The server's date header tells the true time. In the first two cases the device stays wrong, and
// its own clock would remind too early or too late. In the third it is set right between the
// checks, which makes the correction learnt before wrong.
test.each([
  ['goes two hours ahead', 2 * HOUR, 2 * HOUR],
  ['goes two hours behind', -2 * HOUR, -2 * HOUR],
  ['has gone two hours ahead', 2 * HOUR, 0],
])('a device whose clock %s reminds on time', async (_, before, after) => {
  const start = Date.now();
  const isAt = (time: number, wrong: number, holdsMs: number) => {
    vi.setSystemTime(start + time + wrong);
    const headers = { date: new Date(start + time).toUTCString() };
    claim.mockImplementation(async () => Response.json({ ok: true, holdsMs }, { headers }));
  };
  isAt(0, before, 0);
  have([task('喝水', start + HOUR, HOUR)], []);
  await askServer(ROUTES.serverInfo);
  await checkScheduledTasks();
  // The same mock also answers serverInfo, so only the calls for claims count.
  expect(claim.mock.calls.filter(([route]) => route === ROUTES.claimTask)).toEqual([]);

  // With the clock set right, the old correction of minus two hours would turn 1 h 30 s into 59.5
  // minutes before the start, and the task would not be due. The check must ask the server for the
  // time before it looks for due tasks.
  isAt(HOUR + 30_000, after, 180_000);
  await checkScheduledTasks();
  expect(vi.mocked(callAI).mock.lastCall![0]).toMatch(/：提醒我喝水$/);
  expect(listScheduledTasks()).toEqual([task('喝水', start + 2 * HOUR, HOUR)]);
  vi.useRealTimers();
  claim.mockImplementation(granted);
  await askServer(ROUTES.serverInfo);
});

test('it comes where the user is, else where they last were, else in a new conversation', async () => {
  // `empty` has the latest date but no messages, so it doesn't count as the place where the user
  // last was.
  const places = [
    { id: 'old', updatedAt: '2026-01-01', messages: [hello] },
    { id: 'empty', updatedAt: '2026-03-01', messages: [] },
    { id: 'last', updatedAt: '2026-02-01', messages: [hello] },
  ];
  have([task('喝水')], places);
  await checkScheduledTasks();
  expect(texts('last')).toHaveLength(2);
  have([task('喝水')], places);
  switchConversation('old');
  await checkScheduledTasks();
  expect(texts('old')).toHaveLength(2);
  have([task('喝水')], []);
  await checkScheduledTasks();
  expect(state.conversations.map(({ messages }) => messages.length)).toEqual([1]);
  // remind flushes the store itself, so the message has reached the storage by the time the check
  // returns.
  expect(values.get('ostrel_open_conversations')).toContain('该喝水啦。');
});

test('it comes where it was asked for, as long as that conversation is there', async () => {
  // The task's own conversation goes before the open one. Once it can't be found by its id, the
  // usual choice applies.
  const asked = { ...task('喝水'), conversationId: 'old' };
  const open = { id: 'open', updatedAt: '2026-02-01', messages: [hello] };
  have([asked], [{ id: 'old', updatedAt: '2026-01-01', messages: [hello] }, open]);
  switchConversation('open');
  await checkScheduledTasks();
  expect([texts('old')?.length, texts('open')?.length]).toEqual([2, 1]);
  have([asked], [open]);
  await checkScheduledTasks();
  expect(texts('open')).toHaveLength(2);
});

test('reminders are spoken, one after another and after what is being read to the user', async () => {
  // The millisecond between them settles which comes first, as tasks are listed by their time.
  have([task('喝水'), task('吃药', DUE + 1)], [{ id: 'old', messages: [hello] }]);
  Object.assign(state.settings, {
    ttsProviders: [{ id: 't', name: '', apiFormat: 'openai-tts', baseUrl: '', model: '' }],
    chatProviderKeys: { t: 'sk' },
  });
  vi.mocked(callAI).mockResolvedValueOnce('该喝水啦。').mockResolvedValueOnce('该吃药啦。');
  const course: string[] = [];
  const speakFor = async (what: string) => {
    course.push(what);
    await new Promise((later) => setTimeout(later, 20));
    course.push('silent');
  };
  // `heard` is the speech begun last. Something is already being read when the check starts, so
  // the first reminder has to wait for it.
  let heard = speakFor('a story');
  speech.provide({
    speakMessage: ({ text }, conversationId) => (heard = speakFor(`${conversationId}: ${text}`)),
    stopActiveVoicePlayback() {},
    untilSilent: () => heard,
  });
  await checkScheduledTasks();
  expect(texts('old')).toHaveLength(3);
  // The check doesn't wait for the voices, which remind only queues, so their end has to be
  // awaited here. Two voices at once would show as two texts without a `silent` between them.
  await vi.waitFor(() => expect(course.filter((each) => each === 'silent')).toHaveLength(3));
  speech.provide(null);
  expect(course).toEqual(['a story', 'silent', 'old: 该喝水啦。', 'silent', 'old: 该吃药啦。', 'silent']);
});

test('without words of hers the task’s own text comes, and the other tasks don’t wait for her', async () => {
  // Stored in the wrong order on purpose: 喝水 is due first and must come first. Its failure at the
  // model spares 吃药 the attempt, hence one call for two reminders.
  have([task('吃药', DUE + 1, HOUR), task('喝水')], [{ id: 'old', messages: [hello] }]);
  vi.mocked(callAI).mockRejectedValue(new Error('no model'));
  await checkScheduledTasks();
  expect(texts('old')).toEqual(['你好', '到时间了：提醒我喝水', '到时间了：提醒我吃药']);
  expect([vi.mocked(callAI).mock.calls.length, vi.mocked(carryOut).mock.calls.length]).toEqual([1, 0]);
  expect(listScheduledTasks()).toEqual([task('吃药', expect.any(Number), HOUR)]);
});

test('a model that says nothing doesn’t hold up the reminder', async () => {
  vi.useFakeTimers();
  vi.mocked(callAI).mockReturnValue(new Promise(() => {}));
  // Awaiting the check here would hang, since the model never answers. Only the 60 s passed below
  // end the wait, and the claim of 180 s still holds then.
  const done = checkScheduledTasks();
  await vi.advanceTimersByTimeAsync(60_000);
  await done;
  vi.useRealTimers();
  expect(texts('old')).toEqual(['你好', '到时间了：提醒我喝水']);
});

// A refusal, a lost connection and an ended login all make claimTask return 0, which leaves the
// task as it was for the next check.
test.each<[string, () => Promise<Response>]>([
  ['another page has it', async () => Response.json({ ok: true, holdsMs: 0 })],
  ['the server is gone', async () => Promise.reject(new TypeError('Failed to fetch'))],
  ['the login has ended', async () => Response.json({ ok: false }, { status: 401 })],
])('the task waits while %s', async (_, answer) => {
  claim.mockImplementation(answer);
  await checkScheduledTasks();
  expect([texts('old'), listScheduledTasks()]).toEqual([['你好'], [task('喝水')]]);
});

// claimTask returns Infinity here before it asks anyone, so the failing fetch doesn't matter.
test('the phone app reminds without its server, too', async () => {
  edition.isPhone = true;
  claim.mockRejectedValue(new TypeError('Failed to fetch'));
  await checkScheduledTasks();
  edition.isPhone = false;
  expect([texts('old'), listScheduledTasks()]).toEqual([['你好', '该喝水啦。'], []]);
});

// Both happen while the model writes, after the claim. A cancelled task is refused by
// completeScheduledTask; an hour's sleep outlasts the claim of three minutes, so remind isn't
// called and the task remains.
test.each<[string, () => void, rest: number]>([
  ['cancelled', () => cancelScheduledTask('喝水'), 0],
  ['left to another device while this one slept', () => vi.setSystemTime(Date.now() + HOUR), 1],
])('no reminder comes of a task that was %s meanwhile', async (_, happens, rest) => {
  vi.mocked(callAI).mockImplementation(async () => {
    happens();
    return '该喝水啦。';
  });
  await checkScheduledTasks();
  vi.useRealTimers();
  expect([texts('old'), listScheduledTasks().length]).toEqual([['你好'], rest]);
});

// remind looks the conversation up again by its id instead of using the object from before the
// model was asked. Finding none, it adds a new one.
test('a conversation that was deleted meanwhile stays deleted', async () => {
  vi.mocked(callAI).mockImplementation(async () => {
    state.conversations = state.conversations.filter(({ id }) => id !== 'old');
    return '该喝水啦。';
  });
  await checkScheduledTasks();
  expect(state.conversations.map(({ messages }) => messages.map(({ text }) => text))).toEqual([['该喝水啦。']]);
});

test('a reminder that another device has written is told here, even if the clock here is behind', async () => {
  // Both tasks lie an hour ahead by this clock, and only `drink` has a message with its id. That
  // message isn't the last one, so looking at the end alone would miss it.
  const [drink, walk] = [task('喝水', Date.now() + HOUR), task('散步', Date.now() + HOUR)];
  const reminder = { ...hello, id: messageIdOf(drink), text: '该喝水啦。' };
  // While this device slept, the talk has gone on.
  have([drink, walk], [{ id: 'old', messages: [hello, reminder, { ...hello, id: 'later' }] }]);
  // The page has nothing yet of a conversation that is far down in the list.
  cutHistory('ostrel_open_conversations/old/messages', 0);
  state.conversations = [];
  loadConversations();
  const told: string[] = [];
  const stop = reminded.add(({ text }) => void told.push(text));
  followReminders();
  // Both tasks vanish from the list, as they would when another device has ended them. 散步 has no
  // message and so counts as cancelled.
  for (const { id } of [walk, drink]) cancelScheduledTask(id);
  // Telling starts in a microtask and may have to load messages first, so the test lets those
  // steps run before it looks.
  await new Promise((next) => setTimeout(next));
  stop();
  expect(told).toEqual(['该喝水啦。']);
});
