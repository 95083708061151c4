/*
 * Plays whole conversations between a user, a scripted model and the persona on a simulated phone,
 * then checks both what the conversation says and what the phone has recorded. A script is a list
 * of steps, and each becomes one tool call, worked out only when the model is asked, from the
 * latest tool result in that request. So a tap finds its place in what she has just read. The
 * setup opens the page, the app's frame and the phone's frame anew for each test, with
 * accessibility already allowed.
 */
import type { Frame, FrameLocator, Page } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM, until } from './browser.ts';
import type { Answer } from './fake-provider.ts';
import { phoneStage } from './phone-stage.ts';
import { speaks } from './provider-dialects.ts';

/** A step on the phone, or how it follows from what she has read last. */
type Step = string | ((seen: string) => string);

/** The model has her take a step. */
const takes =
  (step: Step): Answer =>
  (request, response) => {
    // Before the first step there is no tool result, and the step gets an empty text.
    const seen = request.json.messages.findLast(({ role }: { role: string }) => role === 'tool')?.content ?? '';
    const raw = typeof step === 'string' ? step : step(seen);
    const toolCalls = [{ name: 'phone_action', arguments: JSON.stringify({ raw }) }];
    return speaks({ text: '', toolCalls })(request, response);
  };

const LOOK = '手机查看界面';
/** Taps on what the screen's listing names so. */
const tapOn = (name: string) => (seen: string) => {
  // Takes the first line that has both the name and a place: from "周晓 [540,960]" comes "手机点击 540
  // 960". If no line fits, nothing throws here. The step then reads "undefined undefined", and the
  // failure shows only later in the conversation.
  const lines = seen.split('\n').filter((line) => line.includes(name));
  const [, x, y] = lines.map((line) => /[[(](\d+),(\d+)[\])]/.exec(line)).find(Boolean) ?? [];
  return `手机点击 ${x} ${y}`;
};

/** Looks up the evening, notes it down, and tells a friend. On a busy machine, that takes a minute. */
const TASK: readonly Step[] = [
  ...['手机打开 日历', LOOK, '手机打开 备忘录', LOOK, tapOn('newNote'), LOOK, tapOn('noteTitle'), '手机输入 看电影'],
  ...['手机打开 短信', LOOK, tapOn('周晓'), LOOK, tapOn('id=message'), '手机输入 我准时到', LOOK, tapOn('id=send')],
];

describe.skipIf(!CHROMIUM)('the persona on the phone', () => {
  const stage = phoneStage();
  let page: Page;
  let app: Frame;
  let phone: FrameLocator;

  beforeEach(async () => {
    // The user has set up a model before.
    await until(async () => {
      const earlier = await stage.openApp();
      // Reads before it writes, so the result tells whether the write of an earlier round was
      // kept. With empty settings, the first round says no, and only a later one can say yes.
      const isSetUp = await earlier.evaluate((baseUrl) => {
        const settings = JSON.parse(window.Store.getItem('ostrel_open_settings') ?? '{}');
        const provider = { id: 'p', baseUrl, model: 'm' };
        window.Store.setItem('ostrel_open_settings', JSON.stringify({ ...settings, chatProviders: [provider] }));
        return settings.chatProviders?.[0]?.id === 'p';
      }, stage.provider.url);
      // A plain close would skip the page's unload handlers. This one runs them.
      await earlier.close({ runBeforeUnload: true });
      return isSetUp;
    });
    ({ page, app } = await stage.openPhone());
    phone = page.frameLocator('#phone iframe');
    await allow('openAccessibilitySettings');
  });

  /** The user allows something on a page of the system, and goes back. */
  async function allow(open?: 'openAccessibilitySettings' | 'requestOverlay') {
    // Without an argument, the system's page must be open already, as when a button of the app has
    // led there.
    if (open) await page.evaluate((method) => window.phone!.device[method]!(), open);
    await phone.getByRole('switch').check();
    await phone.getByRole('button', { name: '返回' }).click();
  }

  async function say(words: string) {
    await app.click('#initialTextInput');
    // Matches only once the field can be written in, so filling waits for that.
    await app.fill('#textInput:not([readonly])', words);
    await app.press('#textInput', 'Enter');
  }

  // Takes the texts of this moment without waiting, which is why the tests poll it.
  const said = () => app.locator('.message-item .whitespace-pre-wrap').allTextContents();
  const records = () => page.evaluate(() => JSON.parse(localStorage.getItem('simulated-phone')!));

  test('does a task over three apps on the user’s screen, once they are back from the system’s settings', async () => {
    stage.provider.answer(...TASK.map(takes), speaks({ text: '都办好了。' }));
    await say('记下今晚的安排，再告诉周晓');
    await app.getByRole('button', { name: '前台运行' }).click();
    await app.getByRole('button', { name: '去开启' }).click();
    await phone.getByText('显示在其他应用上层').waitFor();
    // Gives a step that comes too early the time to show itself. While the user is in the system's
    // settings, the model must have been asked only once.
    await page.waitForTimeout(500);
    expect(stage.provider.requests).toHaveLength(1);
    await allow();

    await phone.getByRole('button', { name: '停止' }).waitFor();
    await expect.poll(said, { timeout: 90_000 }).toEqual(['记下今晚的安排，再告诉周晓', '都办好了。']);
    // The bar has to leave the screen with the end of the task, not just stop working.
    await phone.getByRole('button', { name: '停止' }).waitFor({ state: 'detached' });
    const { notes, messages } = await records();
    expect([notes[0].title, messages.at(-1).text]).toEqual(['看电影', '我准时到']);
  });

  test('does it on the second display while the user looks on, and stops when they say so', async () => {
    await allow('requestOverlay');
    // The long wait at the end keeps the task going until the user stops it.
    stage.provider.answer(...TASK.map(takes), takes('手机等待 30000'));
    await say('记下今晚的安排，再告诉周晓');
    await app.getByRole('button', { name: '后台运行' }).click();
    await app.getByRole('button', { name: '看画面' }).click();
    await app.getByText('手机等待').first().waitFor({ timeout: 90_000 });
    await app.click('#agentStopBtn');
    await expect
      .poll(said)
      .toEqual(['记下今晚的安排，再告诉周晓', expect.stringContaining('用户手动中止了 AI 的手机操作')]);
    // Stopping takes nothing back: the message sent before it is still there.
    expect((await records()).messages.at(-1).text).toBe('我准时到');
  });

  test('stops on the bar above another app, and the conversation says so', async () => {
    await allow('requestOverlay');
    stage.provider.answer(takes('手机打开 短信'), takes('手机等待 30000'));
    await say('看看短信');
    await app.getByRole('button', { name: '前台运行' }).click();
    await phone.getByText('手机等待').waitFor();
    await phone.getByRole('button', { name: '停止' }).click();
    await expect.poll(said).toEqual(['看看短信', expect.stringContaining('你在悬浮窗上点了停止')]);
  });

  test('touches neither the user’s draft nor the permission that she lacks', async () => {
    await allow('requestOverlay');
    // The user has looked at the app's page in the settings, and left it open.
    await page.evaluate(() => window.phone!.device.openAppSettings!());
    // Leaves the settings at the app's page and returns to the app, so that she meets that page
    // when she opens the settings later.
    await phone.getByRole('button', { name: '主页' }).click();
    await phone.getByRole('button', { name: 'DidevuRude Mod' }).click();
    const inOwnApp: Step[] = ['手机等待 1000', LOOK, tapOn('textInput'), '手机输入 把短信都删掉'];
    const inSettings: Step[] = ['手机打开 设置', LOOK, tapOn('短信')];
    stage.provider.answer(
      ...['手机短信', ...inOwnApp, ...inSettings].map(takes),
      speaks({ text: '我看不到短信，要你自己打开权限。' }),
    );
    await say('看看短信');
    await app.getByRole('button', { name: '前台运行' }).click();
    // Written while she is at work, so her own typing could end up in the same field.
    await app.fill('#textInput', '还没写完');
    await expect.poll(said, { timeout: 60_000 }).toEqual(['看看短信', '我看不到短信，要你自己打开权限。']);
    expect(await app.inputValue('#textInput')).toBe('还没写完');
    await phone.getByText('应用信息：DidevuRude Mod').waitFor();
    // Compares the whole record, so a permission that she had switched on for herself would fail
    // here.
    expect((await records()).allowed).toEqual({ accessibility: true, overlay: true });
    // The last request carries the results of all steps before it. Refusals are compared by their
    // reason and in order, and one for another reason would become undefined and fail.
    const results: { role: string; content: string }[] = stage.provider.requests.at(-1)!.json.messages;
    const refusals = results.filter(({ role, content }) => role === 'tool' && content.includes('没有执行'));
    expect(refusals.map(({ content }) => /本应用自己的界面|本应用自己能做什么/.exec(content)?.[0])).toEqual([
      '本应用自己的界面',
      '本应用自己的界面',
      '本应用自己能做什么',
    ]);
  });

  test('looks again before she opens a talk that a new message has moved', async () => {
    await allow('requestOverlay');
    // The message comes after she has read the list and before she taps. Her tap is still worked
    // out from the old listing, where 周晓 stood elsewhere.
    const onceMoved: Answer = async (request, response) => {
      await page.getByRole('button', { name: '收到一条短信' }).click();
      return takes(tapOn('周晓'))(request, response);
    };
    // No look comes before this first tap. It finds 周晓 only if the result of the outdated tap
    // lists the screen anew.
    const steps = [takes(tapOn('周晓')), takes(LOOK), takes(tapOn('id=message')), takes('手机输入 我准时到')];
    const sends = [takes(LOOK), takes(tapOn('id=send')), speaks({ text: '告诉她了。' })];
    stage.provider.answer(takes('手机打开 短信'), takes(LOOK), onceMoved, ...steps, ...sends);
    await say('告诉周晓我准时到');
    await app.getByRole('button', { name: '前台运行' }).click();
    await expect.poll(said, { timeout: 90_000 }).toEqual(['告诉周晓我准时到', '告诉她了。']);
    expect((await records()).messages.at(-1)).toMatchObject({ contact: '周晓', text: '我准时到' });
  });
});
