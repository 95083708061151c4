/** The folder of the phone that the user has granted her, besides her workspace. */
import { deviceBridge } from '../../../../platform/edition.ts';
import { answered, answeredByUser } from '../../../../platform/phone/answered.ts';
import { changeSettings } from '../../../../settings/save.ts';
import { state } from '../../../../state/app-state.ts';
import { changes } from '../../../../state/changes.ts';
import { whileBusy } from '../../../../ui/busy.ts';
import { showCustomAlert } from '../../../../ui/dialogs.ts';
import { byId } from '../../../../ui/elements.ts';

const tell = (text: string) => showCustomAlert(text, '文件夹授权', { plain: true });

export function startFolderGrant() {
  for (const [id, press] of [
    ['agentFolderPickBtn', pickFolder],
    ['agentFolderClearBtn', clearFolder],
  ] as const)
    byId(id).addEventListener('click', ({ currentTarget }) => void whileBusy(currentTarget as HTMLElement, press));
  changes.settings.add(renderAgentFolderSummary);
  renderAgentFolderSummary();
}

async function pickFolder() {
  const device = deviceBridge();
  if (!device?.pickAgentFolder)
    return showCustomAlert('文件夹授权只在安卓版 App 里可用（网页版没有系统文件选择器）。', '不可用');
  try {
    const { ok, cancelled, folderUri, folderName, text } = (await answeredByUser(device.pickAgentFolder())) ?? {};
    if (ok) setFolder(folderUri, folderName);
    if (ok || !cancelled) await tell(text || (ok ? '已授权文件夹。' : '选择文件夹失败。'));
  } catch (error) {
    await tell(`选择文件夹失败：${(error as Error).message}`);
  }
}

async function clearFolder() {
  if (!grantedFolder()) return tell('当前没有授权任何文件夹。');
  const device = deviceBridge();
  // Without a grant here she leaves the folder alone, whatever the phone says.
  if (device?.clearAgentFolder) await answered(device.clearAgentFolder()).catch(() => {});
  setFolder();
  return tell('已取消文件夹授权。AI 现在只能读写 Agent 工作区。');
}

const setFolder = (agentFolderUri = '', agentFolderName = '') =>
  changeSettings(() => void Object.assign(state.settings, { agentFolderUri, agentFolderName }));

const grantedFolder = () => state.settings.agentFolderUri.trim();

let workspaceFiles = 0;

/** Shows how many files there are in her workspace. */
export function showWorkspaceFiles(count: number) {
  workspaceFiles = count;
  renderAgentFolderSummary();
}

function renderAgentFolderSummary() {
  const className = grantedFolder() ? 'text-ok' : 'text-accent';
  Object.assign(byId('agentFolderSummary'), { className, textContent: describeFolder() });
}

function describeFolder(): string {
  if (grantedFolder())
    return `已授权文件夹：${state.settings.agentFolderName.trim() || '（未命名）'} —— AI 可以读写这个文件夹里的文件。`;
  if (!deviceBridge()) return '文件夹授权只在安卓版 App 里可用。';
  const count = workspaceFiles > 0 ? `（工作区里现在有 ${workspaceFiles} 个文件）` : '';
  return `还没有授权额外文件夹。AI 只能在 Agent 工作区里读写文件${count}。`;
}
