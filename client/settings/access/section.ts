/** The access password in the advanced settings. */
import { renderInline } from '../../base/markdown/inline.ts';
import { withSettingsTestButton } from '../../ui/busy.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { byId } from '../../ui/elements.ts';
import { openAddress } from '../../ui/open-address.ts';
import { draw, unsafeHTML } from '../../ui/template.ts';
import { keepUpToDate } from '../frame/sections.ts';
import { describeAccess, setAccessPassword } from './password.ts';

export function startAccessSection() {
  const next = byId<HTMLInputElement>('authNewPwd');
  const repeated = byId<HTMLInputElement>('authNewPwd2');
  const button = byId<HTMLButtonElement>('authChangeBtn');
  const status = byId('authStatusBox');

  const showStatus = async () => draw(status, unsafeHTML(renderInline(await describeAccess())));

  async function changeAccessPassword() {
    const { ok, text } = await setAccessPassword(next.value, repeated.value);
    if (ok) {
      next.value = repeated.value = '';
      // The server is opening its port anew, and the page loads again once the notice is closed.
      draw(status, '检测中…');
    }
    const closed = showCustomAlert(text, '访问密码', { plain: !ok });
    if (ok) void closed.then(() => openAddress('/'));
  }

  draw(status, '检测中…');
  keepUpToDate(status, showStatus);
  byId('authPasswordForm').addEventListener('submit', (event) => {
    event.preventDefault();
    void withSettingsTestButton(button, '修改中…', changeAccessPassword);
  });
}
