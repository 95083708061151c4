/*
 * Journeys of one conversation that is open on two devices while the persona works on the
 * computer. They check that a word from elsewhere ends the task, that a crashed tab's task is
 * taken up again, and that a page which slept doesn't undo what was done meanwhile. The fake
 * provider gives its answers in the order they are queued, whichever page asks, so the tests hold
 * a step back or wait for a visible sign before the next request. Files in the workspace show how
 * far a command has come.
 */
import { existsSync } from 'node:fs';
import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { describe, expect, test } from 'vitest';
import { agentStage, bar, calls, said, say } from './agent-stage.ts';
import { CHROMIUM, crash, until } from './browser.ts';
import { speaks } from './provider-dialects.ts';

describe.skipIf(!CHROMIUM)('the persona on a computer that other devices use', () => {
  const { provider, shared, open } = agentStage();

  test('a word on another device ends the task here, after the step that has begun', async () => {
    const page = await open('auto');
    const phone = await shared.open({ viewport: { width: 390, height: 844 } });
    const { workspace } = shared.server;
    // The first file tells the test that the step has begun, and the step ends only when the test
    // creates `走`. The last file proves that it wasn't broken off.
    const wait = 'touch 零.txt; while [ ! -e 走 ]; do sleep 0.1; done; touch 一.txt';
    // The second answer goes to the phone's message while the command still waits, the third to
    // the request that follows once it has ended.
    provider.answer(
      calls('run_command', { command: wait }),
      speaks({ text: '我停下了。' }),
      speaks({ text: '刚才那一步做完了，后面的没有做。' }),
    );
    await say(page, '把一到八都建好');
    await until(() => existsSync(join(workspace, '零.txt')));
    await phone.getByText('把一到八都建好').waitFor();
    await say(phone, '停下');
    await expect.poll(async () => (await said(phone)).at(-1)).toBe('我停下了。');
    await writeFile(join(workspace, '走'), '');
    for (const each of [page, phone])
      await expect.poll(async () => (await said(each)).at(-1)).toBe('刚才那一步做完了，后面的没有做。');
    expect(await readdir(workspace)).toContain('一.txt');
    // The first of the two was sent during the step and says not to repeat it; the second, after
    // it, quotes the phone's word. The bodies are raw JSON, so the line break is a backslash and
    // an n.
    const [asked, told] = provider.requests.slice(-2).map(({ body }) => body);
    expect([asked, told]).toEqual([
      expect.stringContaining('先不要重复它'),
      expect.stringContaining('又说了话：\\n停下'),
    ]);
    await phone.close();
  });

  test('a task whose tab has crashed is told as cut off once nobody is at work on it, and goes on from there', async () => {
    const page = await open('full');
    const phone = await shared.open({ viewport: { width: 390, height: 844 } });
    provider.answer(
      calls('run_command', { command: 'touch 甲.txt' }),
      calls('run_command', { command: 'sleep 60; touch 乙.txt' }),
    );
    await say(page, '建好甲、乙、丙');
    await bar(page).getByText('第 2 步 · 执行命令').waitFor();
    await phone.getByText('正在别处回复…').waitFor();
    // Longer than the server takes a page at its word.
    await pause(8000);
    // The command still sleeps and its tab lives, so the phone must not call the task cut off,
    // however long it takes.
    expect(await phone.locator('#historyEnd').textContent()).toContain('正在别处回复…');

    // The tab goes during the second step: `甲` is done, `乙` is uncertain and `丙` hasn't been asked
    // for.
    await crash(page);
    const again = await shared.open({ viewport: { width: 1280, height: 800 } });
    for (const each of [phone, again]) await each.getByText('还没有做完就中断了').waitFor();
    provider.answer(calls('run_command', { command: 'touch 丙.txt' }), speaks({ text: '都建好了。' }));
    await again.getByRole('button', { name: '重新发送' }).click();
    for (const each of [phone, again]) {
      await expect.poll(() => said(each)).toEqual(['我在。', '建好甲、乙、丙', '都建好了。']);
      await expect.poll(() => each.locator('#historyEnd').textContent()).not.toMatch(/中断|别处/);
    }
    // `甲` from before the crash and `丙` from after it make two; the step that was cut off doesn't
    // count as done.
    expect(await again.locator('.turn-summary').textContent()).toContain('2 个操作完成');
    // The request after the crash tells of the finished step first, then asks to check before the
    // uncertain one is repeated. The user's message comes last.
    const { messages } = provider.requests.find(({ body }) => body.includes('先查清楚'))!.json;
    expect(messages.at(-2).content).toMatch(/touch 甲[^]*成功[^]*先查清楚[^]*touch 乙/);
    expect(messages.at(-1).content).toContain('建好甲、乙、丙');
  });

  test('a device that has slept leaves alone what another one has done meanwhile', async () => {
    const page = await open('auto');
    const phone = await shared.open({ viewport: { width: 390, height: 844 } });
    provider.answer(calls('run_command', { command: 'rm -f 旧.txt' }));
    await say(page, '删掉旧的');
    const question = page.getByRole('button', { name: '允许这次' });
    await question.waitFor();
    // Pausing the debugger halts the page's scripts, as on a device that sleeps. The listener is
    // there before the pause is sent, so the event can't be missed.
    const sleeper = await page.context().newCDPSession(page);
    await sleeper.send('Debugger.enable');
    const asleep = new Promise((done) => sleeper.once('Debugger.paused', done));
    await sleeper.send('Debugger.pause');
    await asleep;

    provider.answer(speaks({ text: '已经删掉了。' }));
    await phone.getByRole('button', { name: '重新发送' }).click();
    await expect.poll(() => said(phone)).toEqual(['我在。', '删掉旧的', '已经删掉了。']);
    // The scripts run on. The open question has to go by itself, and the page takes over the
    // phone's result instead of asking again.
    await sleeper.send('Debugger.disable');
    await question.waitFor({ state: 'hidden' });
    await expect.poll(() => said(page)).toEqual(['我在。', '删掉旧的', '已经删掉了。']);
    await bar(page).waitFor({ state: 'hidden' });
  });
});
