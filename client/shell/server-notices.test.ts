import { expect, test } from 'vitest';
import { secretsLost } from '../state/settings/index.ts';
import { startServerNotices } from './server-notices.ts';

test('the user hears which keys the phone has lost', () => {
  startServerNotices();
  secretsLost.call(['apiKey', 'chatProviderKeys']);
  const notice = document.querySelector('.store-save-alert.is-visible.toast-danger')!;
  expect(notice.textContent).toBe('有 2 项 API Key 无法解密（apiKey、chatProviderKeys），请到设置里重新填写');
});
