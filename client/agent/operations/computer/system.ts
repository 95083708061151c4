/** What the prompt says about the computer's system, so that the persona's commands fit it. */
import type { AgentSystem } from '../../../../common/protocol/agent.ts';

let system: AgentSystem | undefined;

export function noteSystem(found: AgentSystem | undefined) {
  system = found;
}

export const isMac = () => /^macOS/.test(system?.name ?? '');

/** Whether a program is there, as far as anybody knows. */
export const hasProgram = (name: string) => !system?.missing.includes(name);

/** Empty while the system isn't known. */
export function systemText(): string {
  if (!system) return '';
  const { name, missing } = system;
  const tools = isMac() ? "，命令是 BSD 版的：date -v+1d、stat -f %z、sed -i ''" : '';
  const effect = isMac() ? '，一用就会弹出安装窗口，不要用' : '';
  return `系统是 ${name}${tools}。${missing.length > 0 ? `没装 ${missing.join('、')}${effect}。` : ''}`;
}
