/** Helps the user to set up a way of operating the phone. */
import { deviceBridge } from '../../../../platform/edition.ts';
import { answeredByUser } from '../../../../platform/phone/answered.ts';
import { showCustomAlert } from '../../../../ui/dialogs.ts';
import { type BackendId, backendsChanged, backendStatus, refreshBackendStatus } from '../backends.ts';

interface Setup {
  /** The button, and the title of what it opens. */
  label: string;
  /** The method of the phone's shell that opens the system's page for it. */
  method?: 'openAccessibilitySettings';
  /** What the user can do themselves. */
  guide: string;
}

export const BACKEND_SETUP: Readonly<Record<BackendId, Setup>> = {
  accessibility: {
    label: '去开启无障碍',
    method: 'openAccessibilitySettings',
    guide: `1. 打开系统的「设置 → 无障碍」（部分机型叫「辅助功能」）
2. 在已安装的服务里找到「DidevuRude Mod 手机操作」
3. 打开开关并按提示确认

各厂商路径：小米在「更多设置 → 无障碍」；华为 / 荣耀在「辅助功能 → 无障碍」；OPPO / 一加在「系统设置 → 无障碍」。`,
  },
  module: {
    label: '怎么刷模块',
    guide: `模块方式要先在手机上刷入 KernelSU 模块。它会在手机里开一个本地服务，默认地址是 127.0.0.1:3070。

1. 确认手机已刷 KernelSU 并装好管理器
2. 刷入模块后重启手机
3. 回来点「重新检测」，状态会变成「已就绪」

刷上之后 AI 可以后台静默操作手机，不抢占你正在用的界面，是几种方式里体验最好的。
如果模块用的不是 3070 端口，就得换一个网关地址；它目前是固定的，还不能在设置里改。`,
  },
};

/** Withdraws the advice for a backend, once it has been followed. */
let advised: { id: BackendId; followed: AbortController } | undefined;
backendsChanged.add(() => {
  if (advised && backendStatus[advised.id]?.state === 'ready') advised.followed.abort();
});

export async function openBackendSetup(id: BackendId) {
  const { label, method, guide } = BACKEND_SETUP[id];
  const followed = new AbortController();
  const explain = (text = guide) => showCustomAlert(text, label, { plain: true, signal: followed.signal });
  const device = deviceBridge();
  if (!method || !device?.[method]) return void (await explain());
  try {
    const answer = await answeredByUser(device[method]());
    advised = { id, followed };
    await explain(answer?.text || guide);
    void refreshBackendStatus();
  } catch (error) {
    console.warn('[Agent] 原生设置跳转失败，改用说明:', error);
    await explain();
  }
}
