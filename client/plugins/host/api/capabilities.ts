/** What a plug-in may ask about the host, and what it has to ask for. */
import { lookupTable } from '../../../base/json.ts';
import { OstrelHost } from '../host.ts';
import type { ModLog } from '../log.ts';

/**
 * Answers `host.has(name)`. Plug-ins test these and not the page's global names, so that those can change.
 * Whether speech and dictation are set up, they ask elsewhere.
 */
export const HOST_CAPABILITIES = lookupTable<() => boolean>({
  sendUserMessage: () => true,
  refreshAutoConversationTitle: () => true,
  renderText: () => true,
  dialogs: () => true,
  theme: () => OstrelHost.theme !== null,
  achievements: () => OstrelHost.achievements !== null,
  desktopWindow: () => OstrelHost.shellBridge !== null,
  appUi: () => true,
  conversations: () => true,
  speech: () => true,
  dictation: () => true,
  localServer: () => ['127.0.0.1', 'localhost', '[::1]'].includes(location.hostname),
});

/** The parts of the host API. Every plug-in gets "core", and the others only if its manifest names them. */
const HOST_API_GROUPS = ['core', 'theme', 'achievements', 'dragSort', 'openFolder', 'desktopWindow', 'appUi'] as const;

export type HostApiGroup = (typeof HOST_API_GROUPS)[number];

/** `asked` is the manifest's list. */
export function declaredApiGroups(asked: unknown, log: ModLog): ReadonlySet<HostApiGroup> {
  const granted = new Set<HostApiGroup>(['core']);
  if (asked === undefined || asked === null) return granted;
  const known = HOST_API_GROUPS.join('、');
  if (!Array.isArray(asked)) {
    log('error', `manifest 的 capabilities 必须是字符串数组（可用：${known}），本次按「只给 core」处理`);
    return granted;
  }
  for (const item of asked) {
    const name = String(item ?? '').trim();
    const group = HOST_API_GROUPS.find((each) => each === name);
    if (group) granted.add(group);
    else if (name) log('warn', `manifest 的 capabilities 里有未知组「${name}」（可用：${known}），已忽略`);
  }
  return granted;
}
