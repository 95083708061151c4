/** Tells the user when the local server is gone or refuses to save, and when data or keys were lost. */
import { ROUTES } from '../../common/protocol/routes.ts';
import type { RescueReply } from '../../common/protocol/server.ts';
import { isOnServersComputer } from '../base/servers-computer.ts';
import { HAS_EMBEDDED_SERVER } from '../platform/edition.ts';
import type { Admission } from '../platform/server/admission.ts';
import { askServer } from '../platform/server/ask.ts';
import { admission, admissionChanged } from '../platform/server/contact.ts';
import { saveFailed, serverReached, Store } from '../platform/store/index.ts';
import { showCustomAlert } from '../ui/dialogs.ts';
import { goToLogin } from '../ui/error-alert.ts';
import { draw, html, nothing } from '../ui/template.ts';
import { showToast } from '../ui/toast.ts';

export function startServerNotices() {
  saveFailed.add(showStoreSaveAlert);
  admissionChanged.add(showAdmission);
  // After a failure, the next connection tries again.
  serverReached.add((isThere) => isThere && tellOfRescue().catch(() => {}));
}

/** Tells the user what keeps this page from its server, and what they can do, for as long as it lasts. */
function showAdmission() {
  // Refused changes wait in the browser, and are sent now.
  if (admission() === 'admitted') Store._flush();
  draw(document.getElementById('serverGone')!, describe(admission()));
}

function describeOutage() {
  if (HAS_EMBEDDED_SERVER) return '服务断开了，改动先存在手机上';
  return isOnServersComputer() ? '服务断开了，改动先存着，恢复后补上' : '连不上电脑，改动先存着，连上后补上';
}
const REFUSED = '服务不让这个页面进去';

function describe(known: Admission) {
  if (known === 'admitted') return nothing;
  if (known === 'unreachable') return html`<span>${describeOutage()}</span>`;
  const [text, action, lead] =
    known === 'login'
      ? ['需要访问密码，改动先存着', '去登录', goToLogin]
      : [REFUSED, '看原因', () => showCustomAlert(known.refusal, REFUSED, { plain: true })];
  return html`<span>${text}</span><button type="button" class="hit" @click=${lead}>${action}</button>`;
}

export function showStoreSaveAlert({ code, message = '' }: { code?: string; message?: string }) {
  // The header tells of the missing login, and the changes wait in the browser until the user has logged in.
  if (code === 'LOCAL_SERVER_UNAUTHORIZED') return;
  // The change is safe on the phone, so nobody has to wait for it.
  if (code === 'LOCAL_SERVER_DOWN') return void showToast(message, { duration: 6000 });
  const title = code === 'KEY_TOO_LARGE' ? '数据太大，没能保存' : '没能保存';
  const reason = message.replace(/^保存失败[：:]\s*/, '');
  showToast(`${title}：${reason}（这条提示会自动消失；问题没解决前请勿关闭页面）`, {
    kind: 'danger',
    duration: 12_000,
  });
}

/** The folder of the rescue that the user has read about. */
let rescueRead = '';

async function tellOfRescue() {
  const { rescue } = await askServer<RescueReply>(ROUTES.rescue);
  if (!rescue || rescue.folder === rescueRead) return;
  rescueRead = rescue.folder;
  const rest = rescue.complete
    ? '没有缺失'
    : '其余的已经读不出来，开着的页面还留有的会自动补回。请看看最近的对话，缺了什么可以从备份里找';
  await showCustomAlert(
    `救回了 ${rescue.rows} 条记录，${rest}。\n\n损坏的文件原样留在：\n${rescue.folder}`,
    '数据文件损坏过',
    { plain: true },
  );
  await askServer(ROUTES.rescue, { method: 'DELETE' });
}
