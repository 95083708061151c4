/*
 * Walks through the phone section of the settings in one run: it chooses accessibility as the way
 * to control the phone, then grants permissions one by one. `app` is the app's own frame, `phone`
 * the one in which the system's questions and pages appear. Each step needs the state that the one
 * before has left.
 */
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { phoneStage } from './phone-stage.ts';

describe.skipIf(!CHROMIUM)('the phone section of the settings', () => {
  const stage = phoneStage();

  test('leads to the system’s questions and pages, and shows what the user has decided there', async () => {
    const { page, app } = await stage.openPhone();
    // Looks the frame up anew at each use, so it may be made before the system shows anything.
    const phone = page.frameLocator('#phone iframe');
    await app.click('[data-mobile-nav="mine"]');
    await app.getByRole('button', { name: '能力与权限' }).click();

    await app.click('#settingBackendChooseBtn');
    await app.getByRole('radio', { name: '无障碍' }).click();
    await app.getByRole('button', { name: '确定' }).click();
    await app.getByRole('button', { name: '去开启无障碍' }).click();
    await phone.getByRole('switch').check();
    await phone.getByRole('button', { name: '返回' }).click();
    // The advice that led there is gone by then.
    await app.getByText('当前实现方式：无障碍（已就绪）').waitFor({ state: 'attached' });
    await app.click('#backendPanelClose');

    await app.locator('#agentPhoneSection').getByRole('button', { name: '一键授权' }).click();
    // The press lasts as long as it takes at least to read the question.
    for (const answer of ['允许', '拒绝，不再询问', '允许'])
      await phone.getByRole('button', { name: answer, exact: true }).click({ delay: 800 });
    await app.click('#agentPermDetailBtn');
    // Two of the three questions were answered with yes. The switches on the system's pages then
    // add the third and the fourth permission.
    await expect.poll(() => app.textContent('#agentPermSheetSummary')).toBe('2/5 已授权');
    await app.getByRole('button', { name: '去设置：通知内容' }).click();
    await phone.getByRole('switch').first().check();
    await phone.getByRole('button', { name: '返回' }).click();
    await expect.poll(() => app.textContent('#agentPermSheetSummary')).toBe('3/5 已授权');

    // The system asks for this one no more.
    await app.getByRole('button', { name: '授权：通讯录' }).click();
    // Without `exact`, the name would also match longer ones such as `去设置：通知内容`.
    await app.getByRole('button', { name: '去设置', exact: true }).click();
    await phone.getByRole('switch', { name: '通讯录' }).check();
    await phone.getByRole('button', { name: '返回' }).click();
    await expect.poll(() => app.textContent('#agentPermSheetSummary')).toBe('4/5 已授权');
  });
});
