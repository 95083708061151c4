/** Fetches everything from another device in the network, which has opened a share. */
import type { PullShareRequest } from '../../../common/protocol/backup.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { fmtSize } from '../../base/text.ts';
import { withSettingsTestButton } from '../../ui/busy.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { closablePanel } from '../../ui/overlay.ts';
import { draw, html, icon } from '../../ui/template.ts';
import { chooseImportMode, importBackup } from './import-dialogs.ts';
import { askForData, backupIn } from './requests.ts';
import { reloadPage } from './section.ts';

/**
 * What the user has typed, once submit has checked it. The port stays text, since it is only
 * joined to the address.
 */
interface ShareSource {
  ip: string;
  port: string;
  password: string;
}

export function startLanReceive() {
  const button = document.getElementById('lanShareReceiveBtn') as HTMLButtonElement;
  button.addEventListener('click', async () => {
    // A button with aria-disabled still gets clicks, unlike one that is really disabled, so they
    // have to be ignored here.
    const source = button.ariaDisabled ? null : await openLanReceiveDialog();
    // The failure is caught inside the task, so the button's helper sees a promise that fulfils,
    // and the user gets the reason in a dialog.
    if (source) await withSettingsTestButton(button, '接收中…', () => receiveLanShare(source).catch(showFailure));
  });
}

const showFailure = ({ message }: Error) =>
  // The dialog isn't awaited: nothing depends on when the user closes it.
  void showCustomAlert(`导入失败：${message}`, '局域网接收共享', { plain: true });

/**
 * Has the server fetch the backup with the address and password, then goes the way of any import:
 * choose the mode, import, load the page anew. Errors from these steps reach the caller, which
 * shows them.
 */
async function receiveLanShare({ ip, port, password }: ShareSource) {
  const reply = await askForData(ROUTES.pullShare, {
    json: { sourceUrl: `${ip}:${port}`, password } satisfies PullShareRequest,
  });
  const backup = await backupIn(reply);
  // An empty answer is refused here, before the user is asked how to import it.
  if (backup.size === 0) throw new Error('对方返回空内容');
  const mode = await chooseImportMode('从局域网导入', backup, `已从对方拉取 ${fmtSize(backup.size)} 的备份。`);
  if (!mode) return;
  // The page is loaded anew only after a completed import. False means that the user has declined
  // and the data are as before.
  if (await importBackup(backup, mode)) reloadPage();
}

let openDialog: ReturnType<typeof buildDialog> | undefined;

/** Asks the user where the share is. Null when the user has cancelled. */
function openLanReceiveDialog(): Promise<ShareSource | null> {
  // The dialog is built at the first use and then kept, which is also why the address is still
  // filled in the next time.
  openDialog ??= buildDialog();
  // What buildDialog returns serves as the promise's executor: it receives resolve, keeps it as
  // answer and opens the panel. The promise is settled when the dialog closes.
  return new Promise(openDialog);
}

function buildDialog() {
  const overlay = Object.assign(document.createElement('div'), {
    id: 'lanReceiveOverlay',
    className: 'modal-overlay hidden',
  });
  document.body.append(overlay);
  // The template has to be drawn before the fields and buttons below can be looked up in it.
  draw(overlay, dialog(submit));
  const part = <T extends HTMLElement>(id: string) => overlay.querySelector<T>(`#${id}`)!;
  const ip = part<HTMLInputElement>('lanReceiveIp');
  const port = part<HTMLInputElement>('lanReceivePort');
  const password = part<HTMLInputElement>('lanReceivePwd');
  const panel = closablePanel(overlay, part('lanReceiveClose'), () => close(null));
  part('lanReceiveCancel').addEventListener('click', () => close(null));
  // Unset until the dialog is first opened, and replaced at each opening, so that close answers
  // the promise of the current one.
  let answer: (source: ShareSource | null) => void;

  // The one way out for a valid source and for cancelling, so the password and the complaint are
  // cleared in both cases. The source was copied from the fields before, and clearing them doesn't
  // change it.
  function close(source: ShareSource | null) {
    panel.close();
    // The password must not stay in the page. The address may: after a wrong password, the user comes back with the same.
    password.value = '';
    complain(null, '');
    answer(source);
  }

  // Marks one field as wrong and unmarks the others, so an earlier complaint doesn't linger. Null
  // with an empty text clears everything and moves no focus.
  function complain(about: HTMLInputElement | null, text: string) {
    part('lanReceiveErr').textContent = text;
    for (const field of [ip, port, password]) field.ariaInvalid = field === about ? 'true' : null;
    about?.focus();
  }

  function submit(event: Event) {
    // Otherwise the browser would submit the form itself and leave the page.
    event.preventDefault();
    // Spaces around the address are slips of typing, but in a password they may belong to it, so
    // that is taken as it is.
    const source = { ip: ip.value.trim(), port: port.value.trim(), password: password.value };
    // The digits are checked first, because Number would also accept 1e3 or 0x50. 70000 passes
    // that check and fails the upper bound, and 0 fails the lower one.
    const isPort = /^\d{1,5}$/.test(source.port) && Number(source.port) >= 1 && Number(source.port) <= 65535;
    // Complains about the first wrong field only, in the order in which they stand in the form.
    if (!source.ip) complain(ip, '请填对方 IP。');
    else if (!isPort) complain(port, '请填合法端口（1–65535）。');
    else if (!source.password) complain(password, '请填对方的访问密码。');
    else close(source);
  }

  return (answered: typeof answer) => {
    // This has to be set before the panel opens, since closing it calls answer.
    answer = answered;
    panel.open();
    ip.focus();
  };
}

/** Without the hidden field, browsers would keep the password under the port, or in place of this device's own. */
const dialog = (submit: (event: Event) => void) =>
  html`<section class="modal-panel" role="dialog" aria-modal="true" aria-labelledby="lanReceiveTitle" tabindex="-1">
    <div class="modal-head">
      <h2 id="lanReceiveTitle" class="modal-title">局域网接收共享</h2>
      <button type="button" id="lanReceiveClose" class="btn-icon" title="关闭" aria-label="关闭">${icon('x')}</button>
    </div>
    <form novalidate autocomplete="off" @submit=${submit}>
      <p class="set-note">
        填对方「开启局域网共享」时给出的 IP、端口，以及<strong>对方的访问密码</strong>。
      </p>
      <div class="mb-4 flex gap-3">
        <label class="field min-w-0 flex-1">
          <span class="field-label">对方 IP</span>
          <input id="lanReceiveIp" class="input" placeholder="如 192.168.1.5" autocomplete="off" spellcheck="false" />
        </label>
        <label class="field w-24">
          <span class="field-label">端口</span>
          <input id="lanReceivePort" class="input" placeholder="如 3999" inputmode="numeric" autocomplete="off" />
        </label>
      </div>
      <input autocomplete="username" value="别的设备" hidden />
      <label class="field">
        <span class="field-label">对方访问密码</span>
        <input
          id="lanReceivePwd"
          class="input"
          type="password"
          placeholder="对方设备的访问密码"
          autocomplete="current-password"
          aria-describedby="lanReceiveErr"
        />
      </label>
      <p id="lanReceiveErr" class="field-error mt-3" role="alert"></p>
      <div class="modal-actions">
        <button type="button" id="lanReceiveCancel" class="btn btn-quiet">取消</button>
        <button id="lanReceiveOk" class="btn btn-primary">开始导入</button>
      </div>
    </form>
  </section>`;
