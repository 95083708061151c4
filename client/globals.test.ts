/*
 * Checks what scripts get from the members on the window object: answers to missing or null
 * arguments, defaults in notices and dialogs, and how operations and tags of plug-ins are carried
 * out. Importing `./globals.ts` publishes these members, and the tests mostly call them through
 * the window, as a plug-in would. Some tests put a conversation into the shared app state, which
 * is emptied after each test. That reset doesn't reach the operations defined on `OstrelOps`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { provideAgent } from '../test/services.ts';
import './globals.ts';
import { interruptForNewMessage } from './agent/interruptions.ts';
import { HELP } from './agent/operations/help.ts';
import { OstrelOps } from './agent/ops.ts';
import { shownRun, stopRuns } from './agent/run.ts';
import { dispatchOperations } from './agent/tags.ts';
import { leaving } from './platform/store/index.ts';
import { state } from './state/app-state.ts';
import type { Conversation } from './state/records.ts';

const scripts = window as any;

afterEach(() => void Object.assign(state, { conversations: [], currentConversationId: null }));

// Each row holds a path from the window object, the arguments, and the expected answer.
test.each<[string, unknown[], unknown]>([
  ['Store.getItem', [5], null],
  ['OstrelDiag.checklist', [], ''],
  ['OstrelDiag.summary', [null, null], '✔ 一切正常。'],
  ['OstrelDiag.summary', [[], { notes: null }], '✔ 一切正常。'],
  ['OstrelHost.autoNameConversation', [null], '新对话'],
  ['OstrelHost.refreshAutoConversationTitle', [], false],
  ['OstrelHost.refreshAutoConversationTitle', [{ id: 'a' }], false],
  ['OstrelOps.resolve', [null], null],
  ['OstrelOps.opsForIntent', [null], []],
  ['OstrelOps.invoke', [], { ok: false, text: '未知操作：' }],
  ['OstrelTags.extractOperations', [null], []],
  ['OstrelTags.drive', [null], undefined],
  ['OstrelMods.service', [], null],
  ['OstrelMarket.updateBatch', [null], []],
  ['ChatProviders.rejectedRequestParam', [null], null],
  ['decorateMessageSlots', [5], undefined],
  ['openOverlayPanel', ['settings'], undefined],
])('%s%j answers what it promises for nothing', async (path, given, answer) => {
  // Walks the path name by name: 'Store.getItem' goes from the window to `Store` and then to
  // `getItem`. The function is then called apart from its owner, so the members listed above must
  // work without `this`.
  const call = path.split('.').reduce((owner, name) => owner[name], scripts);
  expect(await call(...given)).toEqual(answer);
});

test('what is null in a notice takes its default', async () => {
  scripts.showToast('存好了', null);
  expect(document.getElementById('storeSaveAlert')!.textContent).toBe('存好了');
  scripts.showStoreSaveAlert(null);
  expect(document.getElementById('storeSaveAlert')!.textContent).toMatch(/^没能保存：（/);

  const text = (id: string) => document.getElementById(id)!.textContent;
  // Two dialogs are asked for at once, and the second is expected only after the first is
  // confirmed. Both have the title '提示', so it is the message '好了' that tells when the second is
  // up.
  const answers = [scripts.showCustomModal(null), scripts.showCustomAlert('好了', null)];
  await vi.waitFor(() => expect(text('customModalTitle')).toBe('提示'));
  document.getElementById('customModalConfirmBtn')!.click();
  await vi.waitFor(() => expect([text('customModalTitle'), text('customModalMessage')]).toEqual(['提示', '好了']));
  document.getElementById('customModalConfirmBtn')!.click();
  expect(await Promise.all(answers)).toEqual([true, true]);

  // Null is a real answer here: `altValue` must reach the dialog as null and not be replaced by a
  // default, as the title is.
  const asked = scripts.showCustomModal({ title: null, altText: '都不要', altValue: null });
  await vi.waitFor(() => expect(text('customModalAltBtn')).toBe('都不要'));
  document.getElementById('customModalAltBtn')!.click();
  expect(await asked).toBeNull();
});

test('an operation that a plug-in runs is in sight of the user, who can stop it', async () => {
  OstrelOps.define(HELP);
  // The context is null, which `operationContext` in `globals.ts` turns into undefined. Once the
  // call has ended, no run may remain in sight.
  expect(await scripts.OstrelOps.invoke('agent_help', { capability: 'agent_help' }, null)).toMatchObject({ ok: true });
  expect(shownRun()).toBeNull();

  scripts.OstrelOps.define({ name: 'wait', tool: 'wait' });
  // Never settles, so the run lasts until `stopRuns` ends it. That is why the call below isn't
  // awaited at once.
  scripts.OstrelOps.setExec('wait', () => new Promise(() => {}));
  const conversation = { id: 'c', messages: [] as unknown[] } as Conversation;
  Object.assign(state, { conversations: [conversation], currentConversationId: 'c' });
  const waiting = scripts.OstrelOps.invoke('wait');
  // The persona isn't told that she was interrupted.
  interruptForNewMessage({ conversationId: 'c', messageId: '' });
  leaving.call(true);
  // Neither the new message nor the leaving, both signalled during the run, may leave a note in
  // the conversation.
  expect(conversation.messages).toEqual([]);
  stopRuns(shownRun()!.conversationId);
  // Stopping settles the plug-in's promise with a refusal; it neither rejects nor stays pending.
  expect(await waiting).toMatchObject({ ok: false, refused: true });
  expect(shownRun()).toBeNull();
});

test('what a plug-in adds to an operation on its own account breaks no other', async () => {
  // None of these four members is in the `SAID` list of `globals.ts`, so `definition` drops them,
  // the ill-typed `manual` included.
  const own = { shownAs: '点歌', tagWords: ['点歌'], promptText: '可以点歌', manual: 5 };
  scripts.OstrelOps.define({ name: 'song', tool: 'play_song', ...own });
  scripts.OstrelOps.setExec('song', async () => ({ ok: true, text: '放了' }));
  expect(await scripts.OstrelOps.invoke('song')).toEqual({ ok: true, text: '放了' });
  // Runs while 'song' is still defined, since the lookup of an unknown operation must cope with
  // that definition.
  expect(dispatchOperations('[操作:没有这一种]')).toMatchObject([{ words: '没有这一种' }]);
  scripts.OstrelOps.undefine('song');
});

test('a plug-in has tags carried out as if they stood in a reply', () => {
  const carryOut = vi.fn();
  provideAgent({ carryOut });
  state.conversations = [{ id: 'c', messages: [] } as Conversation];
  const text = '好。[表情:微笑][操作:列出文件][操作:查看文件 a]';
  scripts.OstrelTags.drive(text);
  scripts.OstrelTags.dispatchOperations(text);
  // The tag isn't closed, so it is no operation: only two calls are expected below.
  scripts.OstrelTags.dispatchOperations('好。[操作:列出文件');
  // The test sets no current conversation, yet the turn is expected to name 'c', the only one
  // there is. The message id is empty because no message belongs to the call.
  const turn = { conversationId: 'c', messageId: '' };
  // `drive` hands on the text as it stands, while `dispatchOperations` keeps just the operation
  // tags and drops the prose and the '表情' tag.
  expect(carryOut.mock.calls).toEqual([
    [turn, { taggedText: text, toolCalls: [] }],
    [turn, { taggedText: '[操作:列出文件][操作:查看文件 a]', toolCalls: [] }],
  ]);
});
