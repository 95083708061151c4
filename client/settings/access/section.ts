/** The access password in the advanced settings. */
import { renderInline } from '../../base/markdown/inline.ts';
import { agent } from '../../chat/services.ts';
import { activeReplyAborts } from '../../chat/turn/turn.ts';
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
    // The promise is kept instead of awaited, so the fields are emptied and the status is drawn
    // again while the notice is still open.
    const closed = showCustomAlert(text, '访问密码', { plain: !ok });
    // After a refusal both fields keep their text, and the page stays.
    if (!ok) return;
    next.value = repeated.value = '';
    void showStatus();
    // Whether she is busy is asked when the notice closes, not when the form is sent, so a reply
    // begun in between also keeps the page.
    void closed.then(() => isPersonaBusy() || openAddress('/'));
  }

  // Stands there until the settings first open: `keepUpToDate` only registers `showStatus` and
  // doesn't call it.
  draw(status, '检测中…');
  keepUpToDate(status, showStatus);
  byId('authPasswordForm').addEventListener('submit', (event) => {
    // Otherwise the browser would send the form itself and leave the page.
    event.preventDefault();
    void withSettingsTestButton(button, '修改中…', changeAccessPassword);
  });
}

/** Whether leaving the page would break off her reply, or what she is doing. */
const isPersonaBusy = () => activeReplyAborts.size > 0 || Boolean(agent.current?.isWorking());
