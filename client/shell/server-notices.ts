/** Tells the user when the local server is gone or refuses to save, and when data or keys were lost. */
import { ROUTES, type RescueReply } from '../../common/protocol.ts';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { saveFailed, serverReached } from '../platform/store/index.ts';
import { secretsLost } from '../state/settings/index.ts';
import { showCustomAlert } from '../ui/dialogs.ts';
import { showClientApiError } from '../ui/error-alert.ts';
import { showToast } from '../ui/toast.ts';

/** The user needn't hear of a restart, which is over by then. */
const RESTART_MS = 5000;

export function startServerNotices() {
  saveFailed.add(showStoreSaveAlert);
  secretsLost.add((names) =>
    showToast(`有 ${names.length} 项 API Key 无法解密（${names.join('、')}），请到设置里重新填写`, {
      kind: 'danger',
      duration: 15_000,
    }),
  );
  const gone = document.getElementById('serverGone')!;
  let wait: ReturnType<typeof setTimeout> | undefined;
  serverReached.add((isThere) => {
    if (!isThere) {
      wait ??= setTimeout(() => (gone.textContent = '服务断开了，改动先存在浏览器，恢复后补上'), RESTART_MS);
      return;
    }
    clearTimeout(wait);
    wait = undefined;
    gone.textContent = '';
    // After a failure, the next connection tries again.
    tellOfRescue().catch(() => {});
  });
}

function showStoreSaveAlert({ code, message }: { code: string; message: string }) {
  // The changes wait in the browser until the user has logged in.
  if (code === 'LOCAL_SERVER_UNAUTHORIZED') return showClientApiError(new ClientApiError(code, message));
  const title = code === 'KEY_TOO_LARGE' ? '数据太大，没能保存' : '没能保存';
  const reason = message.replace(/^保存失败[：:]\s*/, '');
  showToast(`${title}：${reason}（这条提示会自动消失；问题没解决前请勿关闭页面）`, {
    kind: 'danger',
    duration: 12_000,
  });
}

/** The folder of the rescue that the user has read about. */
let told = '';

async function tellOfRescue() {
  const { rescue }: RescueReply = await (await fetch(ROUTES.rescue)).json();
  if (!rescue || rescue.folder === told) return;
  told = rescue.folder;
  const rest = rescue.complete
    ? '没有缺失'
    : '其余的已经读不出来，开着的页面还留有的会自动补回。请看看最近的对话，缺了什么可以从备份里找';
  await showCustomAlert(
    `救回了 ${rescue.rows} 条记录，${rest}。\n\n损坏的文件原样留在：\n${rescue.folder}`,
    '数据文件损坏过',
    { plain: true },
  );
  await fetch(ROUTES.rescue, { method: 'DELETE' });
}
