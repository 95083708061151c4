/*
 * Kills the server under an open page, damages its database file, and checks that the user hears
 * of both and that no conversation is lost. The order matters: the page first saves enough data to
 * fill many database pages, the write-ahead log is emptied while the server is down, and the
 * damage comes only after the server is back and the page has noticed.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { describe, expect, test } from 'vitest';
import { CHROMIUM, until } from './browser.ts';
import { stage } from './stage.ts';

const TALKS = 'ostrel_open_conversations';

describe.skipIf(!CHROMIUM)('a server that fails', () => {
  const on = stage();

  test('the user is told when the server stops, and when its data file is damaged', async () => {
    // Each text takes 900 bytes in UTF-8. With 50 messages in each of 40 conversations that makes
    // 1.8 MB, so the file reaches past the place that is damaged below, at about 1.2 MB.
    const messages = (talk: number) =>
      Array.from({ length: 50 }, (_, i) => ({
        id: `m${talk}-${i}`,
        role: 'user',
        content: '雾港'.repeat(150),
        timestamp: i,
      }));
    const talks = Array.from({ length: 40 }, (_, i) => ({
      id: `c${i}`,
      title: `旅途 ${i}`,
      createdAt: i,
      updatedAt: i,
      messages: messages(i),
    }));
    const page = await on.open();
    await page.evaluate(([key, text]) => window.Store.setItem(key!, text), [TALKS, JSON.stringify(talks)]);
    await until(async () => TALKS in (await on.server.stored()));

    await on.server.kill();
    await page.getByRole('status').getByText('服务断开了').waitFor();
    // Moves everything from the write-ahead log into the file that is going to be damaged.
    const file = join(on.server.dataDir, 'ostrel.sqlite');
    const database = new DatabaseSync(file);
    database.exec('PRAGMA wal_checkpoint');
    database.close();
    await on.server.start();
    await until(async () => (await page.getByText('服务断开了').count()) === 0);

    // Overwrites 16 KB in the middle and leaves the beginning intact, so the file still looks like
    // a database and the damage shows only when those parts are read.
    writeFileSync(file, readFileSync(file).fill('?', 300 * 4096, 304 * 4096));
    // Makes the server read the damaged part. This request may fail, which is no failure of the
    // test.
    await on.server.stored().catch(() => {});
    await page.getByRole('dialog', { name: '数据文件损坏过' }).getByText('确定').click();
    // The open page still had what the server could no longer read.
    await expect.poll(async () => JSON.parse((await on.server.stored())[TALKS]!)).toEqual(talks);
  });
});
