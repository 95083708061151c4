/** The settings' line about the persona's browser. */
import type { BrowserStatus } from '../../../../common/protocol/agent.ts';
import { ROUTES } from '../../../../common/protocol/routes.ts';
import { serversComputer } from '../../../base/servers-computer.ts';
import { HAS_COMPUTER } from '../../../platform/edition.ts';
import { fetchFromServer } from '../../../platform/server/ask.ts';
import { saveNow } from '../../../platform/store/index.ts';
import { keepUpToDate } from '../../../settings/frame/sections.ts';
import { currentAgentAccess } from '../../../state/agent-access.ts';
import { changes } from '../../../state/changes.ts';
import { isOverlayOpen } from '../../../state/view.ts';
import { browserUsed } from './operation.ts';

const line = document.getElementById('settingBrowserStatus')!;
let latest = 0;

export function startBrowserSection() {
  keepUpToDate(line, showStatus);
  document.getElementById('settingBrowserRefreshBtn')!.addEventListener('click', () => void refreshBrowserStatus());
  const update = () => void (isOverlayOpen('settings') && showStatus());
  browserUsed.add(update);
  let level = currentAgentAccess();
  changes.settings.add(() => {
    if (level === currentAgentAccess()) return;
    level = currentAgentAccess();
    // The server goes by the stored access level.
    void saveNow().then(update);
  });
}

async function refreshBrowserStatus() {
  line.textContent = '检测中…';
  await showStatus();
}

/** Shows the browser's status. If it is asked for again meanwhile, only the last answer counts. */
async function showStatus() {
  const question = ++latest;
  const status = HAS_COMPUTER ? await askStatus() : '手机版浏览器功能只支持电脑侧。';
  if (question === latest) line.textContent = status;
}

const askStatus = () =>
  fetchFromServer(`${ROUTES.browserStatus}?access=${currentAgentAccess()}`)
    .then(async (reply) => describe((await reply.json()) as BrowserStatus))
    .catch((error: Error) => `检测失败：${error.message}`);

function describe({ ok, message, available, executable = '', running }: BrowserStatus): string {
  if (!ok) return message || '检测失败';
  if (!available)
    return `${serversComputer()}上没找到 Chrome / Edge —— 装一个才能用（也可以用环境变量 OSTREL_BROWSER 指定路径）。`;
  const name = executable.split(/[\\/]/).at(-1) || '浏览器';
  return `已找到 ${name}。${running ? '现在开着（空闲几分钟后会自动关闭）。' : '现在没开，用到时才启动。'}`;
}
