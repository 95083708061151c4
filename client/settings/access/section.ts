/** The access password in the advanced settings. */
import { renderInline } from '../../base/markdown/inline.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { settingsSections } from '../frame/sections.ts';
import { withSettingsTestButton } from '../test-button.ts';
import { describeAccess, setAccessPassword } from './password.ts';

export function startAccessSection(page: Pick<Document, 'getElementById'> = document) {
  const byId = <T extends HTMLElement>(id: string) => page.getElementById(id) as T;
  const next = byId<HTMLInputElement>('authNewPwd');
  const repeated = byId<HTMLInputElement>('authNewPwd2');
  const button = byId<HTMLButtonElement>('authChangeBtn');

  async function refreshAuthStatus() {
    byId('authStatusBox').innerHTML = renderInline(await describeAccess());
  }

  async function changeAccessPassword() {
    const { ok, text } = await setAccessPassword(next.value, repeated.value);
    if (ok) next.value = repeated.value = '';
    const closed = showCustomAlert(text, '访问密码', { plain: !ok });
    if (ok) void closed.then(() => location.assign('/'));
  }

  byId('authPasswordForm').addEventListener('submit', (event) => {
    event.preventDefault();
    void withSettingsTestButton(button, '修改中…', changeAccessPassword);
  });
  settingsSections.opened.add(() => void refreshAuthStatus());
}
