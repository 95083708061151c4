/*
 * Drives the import through its dialogs and requests, with fetch replaced in each test that sends
 * something. The tests read the message of the shared modal, press its cancel button, and look at
 * what was sent. Several also check isHeld, a live binding that tells whether the page's writes
 * are held back at that moment. The modal and the import's state belong to modules and outlast a
 * single test, so a test has to end what it opens.
 */
import { expect, test, vi } from 'vitest';
import type { BroughtByBackup } from '../../../common/protocol/backup.ts';
import { isHeld } from '../../../test/memory-store.ts';
import { elements } from '../../ui/elements.ts';
import { chooseImportMode, importBackup, linesOf } from './import-dialogs.ts';
import { findLosses, sendBackup } from './requests.ts';

test('whoever would rather not import what a backup brings to run here goes on as before', async () => {
  const access = { now: 'strict', then: 'full' } as const;
  const brings: BroughtByBackup = { plugins: [], programs: [], access };
  // The reply is built anew for each request, since a body can be read only once. Its token and
  // the list of what the backup brings make the import ask the user.
  vi.stubGlobal('fetch', async () => Response.json({ ok: false, approvalToken: 'token', brings }));
  const done = importBackup(new Blob(['a']), 'merge');
  const says = 'AI 权限从「逐条确认」变成「完全访问」';
  await vi.waitFor(() => expect(elements.customModalMessage!.textContent).toContain(says));
  // What a reminder or a plug-in writes meanwhile must outlast a page that is closed.
  expect(isHeld).toBe(false);
  elements.customModalCancelBtn!.click();
  // The array is evaluated in order, so isHeld is read after the import has ended.
  expect([await done, isHeld]).toEqual([false, false]);
});

// The first reply lists the memories before the conversations and has a zero: the text follows the
// page's own order and leaves the zero out. The second shows that a server error doesn't keep the
// user from choosing; the sentence just ends without a list.
test.for<[reply: () => Response, says: string]>([
  [
    () => Response.json({ ok: true, losses: { memoryEntries: 40, conversations: 2, characters: 0 } }),
    '备份里没有的部分不会恢复：2 个对话、40 条记忆。',
  ],
  [() => new Response('', { status: 500 }), '备份里没有的部分不会恢复。'],
])('the choice of how to import names what would be gone: %#', async ([reply, says]) => {
  vi.stubGlobal('fetch', async () => reply());
  const chosen = chooseImportMode('导入备份', new Blob(['a']));
  await vi.waitFor(() => expect(elements.customModalMessage!.textContent).toContain(says));
  elements.customModalCancelBtn!.click();
  expect(await chosen).toBeNull();
});

test('what is no backup is refused before the user has to choose', async () => {
  // Unlike the 500 in the test before, this refusal carries a message and rejects, so no question
  // about the mode appears.
  vi.stubGlobal('fetch', async () => Response.json({ ok: false, message: '这不是备份文件' }, { status: 400 }));
  await expect(chooseImportMode('导入备份', new Blob(['a']))).rejects.toThrow('这不是备份文件');
});

test('a backup is sent once, and again only if the server has lost it', async () => {
  const backup = new Blob(['a']);
  const sent: [path: string, body: unknown][] = [];
  vi.stubGlobal('fetch', async (path: string, { body }: RequestInit) => {
    sent.push([path, body]);
    // The losses come with an id under which the server keeps the backup. An import that names
    // this id is then answered with 410, which makes the page send the backup itself.
    if (path.startsWith('/api/data/losses')) return Response.json({ ok: true, losses: {}, backup: 'id' });
    return path.includes('backup=id') ? Response.json({ ok: false }, { status: 410 }) : Response.json({ ok: true });
  });
  await findLosses(backup, new AbortController().signal);
  // Null means that the server has no question left for the user.
  expect(await sendBackup('merge', backup)).toBeNull();
  expect(sent).toEqual([
    ['/api/data/losses?keep', backup],
    ['/api/data/import?mode=merge&backup=id', null],
    ['/api/data/import?mode=merge', backup],
  ]);
});

test('who waits for a backup to be read sees how far it is, and can stop that', async () => {
  let signal: AbortSignal | null = null;
  vi.stubGlobal('fetch', async (_: string, request: RequestInit) => {
    // A request that isn't a POST asks how much has arrived. One byte of the four in the backup
    // makes 25%.
    if (request.method !== 'POST') return Response.json({ ok: true, received: 1 });
    signal = request.signal!;
    // The upload is never answered. It ends only through its signal, and rejects with the signal's
    // reason as a real request would.
    return new Promise((_, fail) => signal!.addEventListener('abort', () => fail(signal!.reason)));
  });
  const chosen = chooseImportMode('导入备份', new Blob(['abcd']));
  const says = () => expect(elements.customModalMessage!.textContent).toMatch(/^已上传 25%，已用 \d 秒。$/);
  // The progress appears only after a second, which is as long as waitFor waits by default, so it
  // needs more time here.
  await vi.waitFor(says, { timeout: 5000 });
  // Closing the progress aborts the upload, and the error that follows from this is turned into
  // null.
  elements.customModalCancelBtn!.click();
  expect([await chosen, signal!.aborted]).toEqual([null, true]);
});

test('no name passes for another line or pushes the others out of sight', () => {
  // The name tries both tricks: a break followed by what looks like a line of its own, and a
  // length that would fill the dialog.
  const name = `好\n插件「假」${'长'.repeat(1000)}`;
  const program = { name, command: 'sh', args: ['-c', `a\n${'b'.repeat(9000)}`], cwd: '/w', variables: ['A', 'B'] };
  const lines = linesOf({ plugins: [{ id: 'pet', name, version: name }], programs: [program] });
  expect(lines).toHaveLength(2);
  for (const line of lines) expect([line.includes('\n'), line.length < 500]).toEqual([false, true]);
  // The quoted argument has 9005 characters: 9000 times b, the a, two for the escaped break and
  // two quotes. With “sh -c ” before it that makes 9011.
  expect(lines[0]).toMatch(/：sh -c "a\\nb+…（共 9011 个字），在 \/w，带着变量 A、B$/);
});

test('an address shows who is asked, whatever else is in it', () => {
  // The host has 15 + 300 + 13 = 328 characters. Cutting its end would leave just the familiar
  // beginning, so the end is what has to remain.
  const services = [`api.openai.com.${'a'.repeat(300)}.evil.example`];
  // What stands before the @ is a login and not the host, so it must be gone from the line.
  const lines = linesOf({ plugins: [], programs: [], services, store: 'https://good.example@evil.example/index.json' });
  expect(lines).toEqual([
    '插件商店的地址变成 https://evil.example/index.json',
    expect.stringMatching(/^网络服务 （共 328 个字）…a+\.evil\.example$/),
  ]);
});

test('the page may write again once an import has failed, and not because a second one was refused', async () => {
  const replies: ((reply: Response) => void)[] = [];
  // Only imports wait for a reply from the test. The saving that precedes them is answered at
  // once, or they would never be sent.
  vi.stubGlobal('fetch', (path: string) =>
    path.startsWith('/api/data/import')
      ? new Promise<Response>((reply) => replies.push(reply))
      : Promise.resolve(Response.json({})),
  );
  const first = importBackup(new Blob(['a']), 'merge');
  await vi.waitFor(() => expect(replies).toHaveLength(1));
  await expect(importBackup(new Blob(['b']), 'merge')).rejects.toThrow('正在导入另一份备份');
  // The refused second import has neither sent anything nor released the hold that the first still
  // needs.
  expect([isHeld, replies.length]).toEqual([true, 1]);

  replies[0]!(Response.json({ ok: false, message: '磁盘满了' }));
  await expect(first).rejects.toThrow('磁盘满了');
  expect(isHeld).toBe(false);
  // This shows that a failed import doesn't block the next. It stays unanswered, so writes remain
  // held and further imports would be refused: a test that imports can't follow this one.
  void importBackup(new Blob(['b']), 'merge');
  await vi.waitFor(() => expect(replies).toHaveLength(2));
});
