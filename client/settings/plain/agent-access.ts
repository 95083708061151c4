/** The level of what the persona may do on this computer. The highest is never taken without a yes. */
import { currentAgentAccess } from '../../state/agent-access.ts';
import { state } from '../../state/app-state.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { changeSettings } from '../save.ts';

const QUESTION = `「完全访问」= AI 可以在这台电脑上做任何事，且**不再询问你**。

开启后，AI 可以：
· 读写这台电脑上任意路径的文件
· 执行 PowerShell / cmd 命令（含删除类命令）
· **删除文件与目录** —— 不进回收站、无法恢复
· 覆盖已有文件（原内容不会自动备份）
· 改注册表、关机、下载并执行网上的脚本

与另外两档的关键差别：**这些操作都不会再问你**。
发现问题只能事后补救，而删除这类操作是补救不了的。

请只在你自己可控、且信任当前对话内容时开启。确定吗？`;

export function chooseAgentAccess(level: string) {
  if (level === 'full' && currentAgentAccess() !== 'full') void askForFullAccess();
  else state.settings.agentAccess = level;
}

/** Until the answer, the level stays what it was, and all other edits are saved as ever. */
async function askForFullAccess() {
  const isGranted = await showCustomConfirm(QUESTION, '⚠️ 开启「完全访问」');
  if (isGranted) changeSettings(() => void (state.settings.agentAccess = 'full'));
}
