/** What the page's first frame can do without, in the order in which it starts. `main.ts` loads it. */
import './globals.ts';
import { startAgent } from './agent/index.ts';
import { startScheduledTasks } from './agent/tasks/index.ts';
import { inSlices } from './base/in-slices.ts';
import { startAll, type Step } from './base/start.ts';
import { startMemory } from './memory/index.ts';
import { HAS_EMBEDDED_SERVER } from './platform/edition.ts';
import { startMultiDeviceSync } from './platform/multi-device-sync.ts';
import { fillUp } from './platform/store/index.ts';
import { OstrelMods } from './plugins/host/index.ts';
import { startPlugins } from './plugins/index.ts';
import { startSettings } from './settings/index.ts';
import { startShell } from './shell/index.ts';
import { startSpeech } from './speech/index.ts';
import { startUpkeep } from './upkeep/index.ts';
import { hasAgreedAnnouncement } from './upkeep/welcome-notice.ts';

/** Between the steps are pauses, since the user may be typing by now. */
export async function startRest() {
  const steps = inSlices<Step>([
    ['页面各处', startShell],
    ['记忆', startMemory],
    ['多设备同步', startMultiDeviceSync],
    ['AI 操作', startAgent],
    ['设置面板', startSettings],
    ['语音', startSpeech],
    ['日志、备份和公告', startUpkeep],
    ['定时任务', startScheduledTasks],
    // From now on, code of plug-ins may run in any pause, and it finds all of the above.
    ['插件', startPlugins],
    ['插件的开场', () => OstrelMods.markAppReady({ announcementPending: !hasAgreedAnnouncement() })],
  ]);
  for await (const step of steps) await startAll([step]);
  // The app's cache has to do without a server.
  if (HAS_EMBEDDED_SERVER) void startAll([['较早的消息', fillUp]]);
}
