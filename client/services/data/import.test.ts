/*
 * Checks that the hold on the page's writes lasts while an import waits for its reply, survives
 * the refusal of a second import, and ends when the first one fails.
 */
import { expect, test, vi } from 'vitest';
import { isHeld } from '../../../test/memory-store.ts';
import { importBackup } from './import.ts';

test('the page may write again once an import has failed, and not because a second one was refused', async () => {
  const replies: ((reply: Response) => void)[] = [];
  vi.stubGlobal('fetch', (path: string) =>
    path.startsWith('/api/data/import')
      ? new Promise<Response>((reply) => replies.push(reply))
      : Promise.resolve(Response.json({})),
  );
  const first = importBackup(new Blob(['a']), 'merge');
  await vi.waitFor(() => expect(replies).toHaveLength(1));
  await expect(importBackup(new Blob(['b']), 'merge')).rejects.toThrow('正在导入另一份备份');
  expect([isHeld, replies.length]).toEqual([true, 1]);

  replies[0]!(Response.json({ ok: false, message: '磁盘满了' }));
  await expect(first).rejects.toThrow('磁盘满了');
  expect(isHeld).toBe(false);
  // This request goes out only if the failure also cleared the way for another import. Its reply
  // never comes, so it isn't awaited.
  void importBackup(new Blob(['b']), 'merge');
  await vi.waitFor(() => expect(replies).toHaveLength(2));
});
