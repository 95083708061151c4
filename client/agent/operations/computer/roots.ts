/** Where the user's folders really lie, so that the persona doesn't guess their paths. */
import type { AgentRoot, AgentRootsReply } from '../../../../common/protocol/agent.ts';
import { ROUTES } from '../../../../common/protocol/routes.ts';
import { HAS_COMPUTER } from '../../../platform/edition.ts';
import { askServer } from '../../../platform/server/ask.ts';
import { agentAccessDisabled, currentAgentAccess } from '../../../state/agent-access.ts';
import { noteSystem } from './system.ts';

/** How long the first prompt waits for the folders. */
const TIMEOUT_MS = 6000;

let roots: AgentRoot[] | null = null;
let probe: Promise<AgentRoot[] | null> | null = null;

/** The user's folders. Asks the server until it has answered once; null when it doesn't. */
export function detectAgentRoots(): Promise<AgentRoot[] | null> {
  probe ??= askForRoots().then((found) => {
    roots = found;
    if (!found) probe = null;
    return found;
  });
  return probe;
}

async function askForRoots(): Promise<AgentRoot[] | null> {
  if (!HAS_COMPUTER || agentAccessDisabled()) return null;
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const route = `${ROUTES.agentRoots}?access=${currentAgentAccess()}`;
  const reply = await askServer<AgentRootsReply>(route, { signal }).catch(() => null);
  noteSystem(reply?.system);
  return reply?.ok && Array.isArray(reply.roots) ? reply.roots : null;
}

/**
 * Whether commands run in PowerShell, as on Windows, and not in `sh`. The paths of the folders tell; false while they
 * aren't known.
 */
export const runsPowerShell = () => (roots ?? []).some(({ path }) => /^([a-z]:|\\\\)/i.test(path));

/** The prompt's text about the user's folders; empty while they aren't known. */
export function agentRootsText(): string {
  const places = (roots ?? []).filter(({ path }) => path);
  if (agentAccessDisabled() || places.length === 0) return '';
  return [
    '# 这台电脑的真实位置（用户可能把桌面/文档移动过，**不要**按惯例猜 C:\\Users\\<用户名>\\Desktop）',
    ...places.map(({ label, path }) => `${label} = ${path}`),
    '需要这些位置时直接用上面的绝对路径，或用别名 %DESKTOP% / %DOCUMENTS% / %DOWNLOADS%（服务端会自动换成真实路径）。路径猜错会直接失败，所以不确定就先 [操作:列出文件 %DESKTOP%] 看一眼。',
  ].join('\n');
}
